type Args = readonly unknown[];

/** Of each held channel the last message: it waits until a document of its page has heard it, whatever ends meanwhile. */
export class HeldMessages {
  private readonly last = new Map<string, { readonly args: Args; isWaiting: boolean; wasLost: boolean }>();

  constructor(private readonly channels: ReadonlySet<string>) {}

  put(channel: string, args: Args): void {
    if (this.channels.has(channel)) this.last.set(channel, { args, isWaiting: true, wasLost: false });
  }

  take(channel: string): Args | undefined {
    const message = this.last.get(channel);
    if (!message?.isWaiting) return undefined;
    message.isWaiting = false;
    return message.args;
  }

  unheard(): ReadonlyArray<readonly [channel: string, args: Args]> {
    return [...this.last].filter(([, { isWaiting }]) => isWaiting).map(([channel, { args }]) => [channel, args] as const);
  }

  /** The document had gone. Only once: the message may be what has ended it. */
  giveBack(channel: string, args: Args): void {
    const message = this.last.get(channel);
    if (message?.args !== args || message.wasLost) return;
    message.isWaiting = message.wasLost = true;
  }
}
