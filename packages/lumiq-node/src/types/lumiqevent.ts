export type Params = Record<string, unknown>;

/** Something that happened once, with the fields that describe it. */
export class LumiqEvent {
  readonly start = Date.now();
  readonly count = 1;

  constructor(
    readonly name: string,
    readonly params: Params = {},
    /** Sent at once rather than with a batch. */
    readonly isRealtime = false,
  ) {}

  addParam(name: string, value: unknown): void {
    this.params[name] = value;
  }

  toJSON(): object {
    const { count, start, name, params } = this;
    return { count, start, name, params };
  }
}
