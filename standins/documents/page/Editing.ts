import { outOfSession } from "@/common/wire/session";
import { applySplice, spliceAfter, spliceBetween } from "../splices";
import { ask, Refused } from "./service";
import { dropEdits, keepEdits, type Base, type KeptEdits } from "./store";
import type { View } from "./views";

const retryMs = 5_000;

/** What the member has typed on its way to the service: kept on this machine until it has arrived, and sent again until it does. */
export class Editing {
  private base: Base;
  private sent: KeptEdits["sent"];
  private isSending = false;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly query: Readonly<Record<string, string>>,
    private readonly view: View,
    kept: Base | KeptEdits,
    private readonly needs: {
      readonly vid: () => string;
      readonly tell: (state: "saved" | "waiting" | "refused") => void;
    },
  ) {
    this.base = "base" in kept ? kept.base : kept;
    this.sent = "base" in kept ? kept.sent : undefined;
    view.show(kept.text);
  }

  get isSaved(): boolean {
    return !this.sent && this.view.read() === this.base.text;
  }

  /** The service's text, with what it has not got yet. */
  take(server: Base, from = this.base.text): void {
    const mine = spliceBetween(from, this.view.read());
    const merged = applySplice(server.text, spliceAfter(mine, spliceBetween(from, server.text)));
    this.base = server;
    this.view.show(merged);
  }

  async save(): Promise<void> {
    this.needs.tell("waiting");
    await this.keep();
    if (this.isSending) return;
    this.isSending = true;
    try {
      do {
        while (!this.isSaved) await this.send();
        await dropEdits(this.docId, this.needs.vid()); // meanwhile more may be typed
      } while (!this.isSaved);
      this.needs.tell("saved");
    } catch (error) {
      if (error instanceof Refused && error.ret !== outOfSession) return this.needs.tell("refused");
      clearTimeout(this.retry);
      this.retry = setTimeout(() => void this.save(), retryMs);
    } finally {
      this.isSending = false;
    }
  }

  private get docId(): string {
    return this.query["docid"] ?? "";
  }

  private async send(): Promise<void> {
    // The same once more, as long as nobody knows whether it has arrived.
    this.sent ??= { id: `${Date.now()}.${Math.random()}`, text: this.view.read() };
    const { id, text } = this.sent;
    await this.keep();
    const change = { revision: this.base.revision, id, splice: spliceBetween(this.base.text, text) };
    this.take(await ask<Base>("scrivo/save", this.query, change), text);
    this.sent = undefined;
    await this.keep();
  }

  private keep(): Promise<unknown> {
    const edits = { base: this.base, text: this.view.read(), ...(this.sent && { sent: this.sent }) };
    return keepEdits(this.docId, this.needs.vid(), edits);
  }
}
