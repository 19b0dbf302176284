const lifeMs = 1000;

/** An answer that holds for a second and one owner: who asks side by side, or in quick succession, waits for one answer. */
export class BriefAnswer<Answer> {
  private known?: { readonly owner: unknown; readonly untilMs: number; readonly answer: Promise<Answer> };

  constructor(
    private readonly ask: () => Promise<Answer>,
    private readonly getOwner: () => unknown,
  ) {}

  get(): Promise<Answer> {
    const owner = this.getOwner();
    const nowMs = performance.now();
    if (this.known && this.known.owner === owner && nowMs < this.known.untilMs) return this.known.answer;
    const answer = this.ask();
    this.known = { owner, untilMs: nowMs + lifeMs, answer };
    answer.catch(() => this.forget());
    return answer;
  }

  forget(): void {
    this.known = undefined;
  }
}
