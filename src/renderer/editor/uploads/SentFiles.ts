/** The ids of the files that were sent up for one text alone. When it is given up they go with it, also those that arrive later. */
export class SentFiles {
  private drop: ((fileIds: readonly string[]) => Promise<void>) | undefined;

  constructor(readonly ids: string[] = []) {}

  add(id: string): void {
    if (this.drop) void this.drop([id]);
    else this.ids.push(id);
  }

  async giveUp(drop: (fileIds: readonly string[]) => Promise<void>): Promise<void> {
    this.drop = drop;
    if (this.ids.length > 0) await drop(this.ids);
  }
}
