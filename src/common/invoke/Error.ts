/** A call into the local service that failed, with the code of its reply. */
export class InvokeError extends Error {
  override readonly name = "InvokeError";
  readonly code: number;

  constructor(message: string, { code }: { code: number }) {
    super(message);
    this.code = code;
  }
}

/** The HTTP layer refused the post: no function was called. */
export class HttpStatusError extends Error {
  override readonly name = "HttpStatusError";

  constructor(
    readonly httpStatus: number,
    readonly httpResponseData: string,
  ) {
    super(`the local service answered with status ${httpStatus}`);
  }
}
