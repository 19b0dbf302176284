import { shallowReactive } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";

type Pictured = Pick<UIFileItem, "thumbFileId">;

const atOnce = 3;
const mostKept = 1000;
const patienceMs = 10_000;

const loadImage = (address: string): Promise<boolean> =>
  new Promise((resolve) => {
    const image = new Image();
    image.onload = () => resolve(true);
    image.onerror = () => resolve(false);
    image.src = address;
  });

/** Loads the small pictures of the rows on view, a few at a time. Rows read `isImgInLoadedMap` and change by themselves. */
export class ThumbnailLoader {
  private readonly loaded = shallowReactive(new Set<string>());
  /** Also those that could not be had. */
  private readonly asked = new Set<string>();
  private waiting: string[] = [];
  private running = 0;

  constructor(private readonly load: (address: string) => Promise<boolean> = loadImage) {}

  readonly isImgInLoadedMap = (address: string): boolean => this.loaded.has(address);

  /** Of the list before, what has not begun is left out. */
  resetListAndLoad(files: readonly Pictured[]): void {
    const addresses = new Set(files.map(({ thumbFileId }) => thumbFileId).filter((address) => address !== ""));
    if (this.asked.size >= mostKept) this.forgetAllBut(addresses);
    this.waiting = [...addresses].filter((address) => !this.asked.has(address));
    this.goOn();
  }

  /** What could not be had, or has not come yet, is asked for once more when the next list has it. */
  forgetMissing(): void {
    for (const address of this.asked) if (!this.loaded.has(address)) this.asked.delete(address);
  }

  private forgetAllBut(addresses: ReadonlySet<string>): void {
    for (const address of [...this.asked].filter((one) => !addresses.has(one))) {
      this.asked.delete(address);
      this.loaded.delete(address);
    }
  }

  private goOn(): void {
    while (this.running < atOnce) {
      const address = this.waiting.shift();
      if (address === undefined) return;
      this.asked.add(address);
      this.running++;
      void this.take(address);
    }
  }

  /** One that is slow may still come, but holds up the others no longer. */
  private async take(address: string): Promise<void> {
    const loading = this.load(address).then((isThere) => {
      if (isThere) this.loaded.add(address);
    });
    await Promise.race([loading, new Promise((resolve) => setTimeout(resolve, patienceMs))]);
    this.running--;
    this.goOn();
  }
}
