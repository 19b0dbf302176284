/** A request that the company's rules or the member's rights forbid; carries what the server answers. */
export class Refusal extends Error {
  constructor(
    readonly ret: number,
    message: string,
  ) {
    super(message);
  }
}

/** Also where no statement can stand. */
export function refuse(ret: number, why: string): never {
  throw new Refusal(ret, why);
}
