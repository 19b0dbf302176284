import { setTimeout as delay } from "node:timers/promises";
import type { ServiceOf } from "@/common/contract/calls";
import type { Preference } from "@/common/node/Preference";
import { Logger } from "@/common/logsink";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

const sm4 = 1;
const momentMs = 1_000;

/** How the company wants its files enciphered. Only Halyx knows, and it may not run. */
export class CompanyCipher {
  private readonly log = new Logger("node/service/CompanyCipher");
  private readonly key: string;
  private asked: Promise<PieceCipher> | undefined;
  private asking: Promise<PieceCipher | undefined> | undefined;
  private kept: PieceCipher | undefined;

  constructor(
    private readonly halyx: Pick<ServiceOf<"NimbraPipeIpc">, "getEncryptMode">,
    private readonly preference: Pick<Preference, "get" | "set">,
    { corpId }: { readonly corpId: string },
    private readonly askAgainMs = 10_000,
  ) {
    this.key = `fileCipher_${corpId}`;
  }

  /** The likely one. What has come shows whether it is right. */
  ofDownloads(): Promise<PieceCipher> {
    return (this.asked ??= this.find().then((cipher) => cipher ?? "aes"));
  }

  /** Waits for an answer when there never was one: nobody could open a file that is enciphered otherwise. */
  async ofUploads(signal: AbortSignal): Promise<PieceCipher> {
    for (;;) {
      const cipher = await this.find();
      if (cipher) return cipher;
      this.log.warn("an upload waits for Halyx to tell the company's cipher");
      await delay(this.askAgainMs, undefined, { signal });
    }
  }

  /** Small files begin by the dozen: one answer is for all of a moment. */
  private find(): Promise<PieceCipher | undefined> {
    const forgetSoon = () => setTimeout(() => (this.asking = undefined), Math.min(momentMs, this.askAgainMs)).unref();
    this.asking ??= this.ask().finally(forgetSoon);
    return this.asking;
  }

  /** The last answer holds while there is no other. */
  private async ask(): Promise<PieceCipher | undefined> {
    try {
      const { cryptType } = await this.halyx.getEncryptMode();
      const cipher = cryptType === sm4 ? "sm4" : "aes";
      if (cipher !== this.kept) await this.preference.set(this.key, cipher);
      this.kept = cipher;
      return cipher;
    } catch (error) {
      this.log.warn("Halyx does not tell the company's cipher:", (error as Error).message);
      return (await this.preference.get<PieceCipher>(this.key)) ?? undefined;
    }
  }
}
