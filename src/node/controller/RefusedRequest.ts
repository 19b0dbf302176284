/** Answered with that HTTP status and no body. */
export class RefusedRequest extends Error {
  constructor(
    readonly status: number,
    reason = `status ${status}`,
  ) {
    super(reason);
  }
}
