import { ErrorCode } from "@/common/error/errorMsgConfig";

/** Nobody is signed in, or no longer the one in whose name it was asked. */
export class SignedOutError extends Error {
  override readonly name = "SignedOutError";
  readonly ret = ErrorCode.SignedOut;

  constructor() {
    super("nobody is signed in, or somebody else by now");
  }
}
