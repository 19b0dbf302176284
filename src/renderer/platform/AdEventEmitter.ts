import { Events } from "@/common/events";
import { Logger } from "@/renderer/platform/Logger";

/** Without a face in front, a name stands for both faces of the program. */
const typeMap = {
  BANNER: {
    OPEN: "banner_open",
    CLOSE: "banner_close",
    NIMBRA_OPEN: "nimbra-banner_open",
    NIMBRA_CLOSE: "nimbra-banner_close",
    LETTRIO_OPEN: "lettrio-banner_open",
    LETTRIO_CLOSE: "lettrio-banner_close",
  },
  DIALOG: {
    OPEN: "dialog_open",
    CLOSE: "dialog_close",
    NIMBRA_OPEN: "nimbra-dialog_open",
    NIMBRA_CLOSE: "nimbra-dialog_close",
    LETTRIO_OPEN: "lettrio-dialog_open",
    LETTRIO_CLOSE: "lettrio-dialog_close",
  },
  SLIDE_DIALOG: {
    OPEN: "sDialog_open",
    CLOSE: "sDialog_close",
    NIMBRA_OPEN: "nimbra-sDialog_open",
    NIMBRA_CLOSE: "nimbra-sDialog_close",
    LETTRIO_OPEN: "lettrio-sDialog_open",
    LETTRIO_CLOSE: "lettrio-sDialog_close",
    NIMBRA_NEXT: "nimbra-sDialog_next",
    NIMBRA_PREV: "nimbra-sDialog_prev",
    LETTRIO_NEXT: "lettrio-sDialog_next",
    LETTRIO_PREV: "lettrio-sDialog_prev",
    NEXT: "slide_dialog_next",
    PREV: "slide_dialog_prev",
  },
} as const;

type Handler = (payload: unknown) => void;

const faces = ["nimbra-", "lettrio-"] as const;
const namesOf = (name: string): readonly string[] =>
  faces.some((face) => name.includes(face)) ? [name] : faces.map((face) => face + name);

const logger = new Logger("src/renderer/platform/shell/AdEventEmitter");

/** What the notices of a page tell one another, and the last word of each for those who come later. */
export class AdEventEmitter {
  readonly typeMap = typeMap;
  /** How often something was told. */
  count = 0;
  private readonly events = new Events<Record<string, Handler>>();
  private readonly storeStatusMap = new Map<string, unknown>();

  on(name: string, handler: Handler): void {
    for (const each of namesOf(name)) this.events.on(each, handler);
  }

  off(name: string, handler: Handler): void {
    for (const each of namesOf(name)) this.events.off(each, handler);
  }

  prependListener(name: string, handler: Handler): void {
    this.events.prependListener(name, handler);
  }

  emit(name: string, payload?: unknown): void {
    this.count++;
    logger.info("DebugMessage: AdEventEmitter -> emit -> type", name, payload);
    const names = namesOf(name);
    // As text, since what pages hold can't be cloned. Its sender may change it afterwards.
    const kept = payload === undefined ? undefined : JSON.stringify(payload);
    for (const each of names) this.storeStatusMap.set(each, kept && JSON.parse(kept));
    for (const each of names) this.events.emit(each, payload);
  }

  /** A name with a face falls back on what is kept under the bare one. */
  getStoreState(name: string): unknown {
    const hasFace = faces.some((face) => name.toLowerCase().includes(face));
    return this.storeStatusMap.get(name) ?? (hasFace ? this.storeStatusMap.get(name.split("-")[1] ?? "") : undefined);
  }

  getStoreStatusMap(): { readonly storeStatusMap: ReadonlyMap<string, unknown>; readonly count: number } {
    return { storeStatusMap: this.storeStatusMap, count: this.count };
  }

  removeStoreState(name: string): void {
    this.storeStatusMap.delete(name);
  }
}
