/** Whether the program signs in by itself instead of following Halyx. The shell knows it; a process that has heard it keeps it. */
export class StandAlone {
  private answer?: boolean;
  private asking?: Promise<boolean>;

  constructor(
    private readonly ask: () => Promise<boolean>,
    /** Who has waited that long is told no. The late answer counts for those who ask later. */
    private readonly limitMs?: number,
  ) {}

  async checkIsStandalongLogin(): Promise<boolean> {
    if (this.answer !== undefined) return this.answer;
    this.asking ??= this.find().finally(() => (this.asking = undefined));
    return this.limitMs === undefined ? this.asking : await within(this.limitMs, this.asking);
  }

  private async find(): Promise<boolean> {
    return (this.answer = await this.ask());
  }
}

async function within(limitMs: number, answer: Promise<boolean>): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<boolean>((resolve) => (timer = setTimeout(() => resolve(false), limitMs)));
  try {
    return await Promise.race([answer, late]);
  } finally {
    clearTimeout(timer);
  }
}
