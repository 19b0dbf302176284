/** A call into the local service that failed, with the code of its reply. */
export class InvokeError extends Error {
  override readonly name = "InvokeError";
  readonly code: number;

  constructor(message: string, { code }: { code: number }) {
    super(message);
    this.code = code;
  }
}
