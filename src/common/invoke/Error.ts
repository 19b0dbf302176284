import { ErrorCode } from "@/common/error/errorMsgConfig";
import type { ToldFields } from "@/common/invoke/API";

/** A call into the local service that failed, with the code of its reply. */
export class InvokeError extends Error {
  override readonly name = "InvokeError";
  readonly code: number;
  readonly params?: ToldFields;

  constructor(message: string, { code }: { code: number }) {
    super(message);
    this.code = code;
  }
}

export const outcomeUnknown = (): InvokeError =>
  new InvokeError("nobody knows whether the call was carried out", { code: ErrorCode.OutcomeUnknown });

/** A call that got no reply envelope. Status and data are there when the HTTP layer answered something else. */
export class TransportError extends Error {
  override readonly name = "TransportError";
  readonly params?: ToldFields;

  constructor(
    message: string,
    readonly httpStatus?: number,
    readonly httpResponseData?: unknown,
  ) {
    super(message);
  }
}
