/** A request that the company's rules or the member's rights forbid; carries what the server answers. */
export class Refusal extends Error {
  constructor(
    readonly ret: number,
    message: string,
  ) {
    super(message);
  }
}
