/*
 * Keeps the bounds of document windows in memory and writes them to the preferences shortly after
 * a change. `read` fits the kept bounds to the primary screen and must come first for a kind,
 * because the hooks from `follow` merge their partial changes into what it has stored.
 */
import type { Preference } from "@/common/node/Preference";
import type { DocumentKind } from "@/common/wire/documents";
import type { Rect, Screens } from "@/desktop/types";
import type { DocumentHooks } from "@/main/faces/lettrio/DocumentWindows";

const saveDelayMs = 500;

/** Size and place of the last window of each kind of document: the next one begins there. */
export class DocumentBounds {
  private readonly kept = new Map<DocumentKind, Rect>();
  private saving?: NodeJS.Timeout;

  constructor(
    private readonly preference: Pick<Preference, "get" | "set">,
    private readonly screens: Screens,
  ) {}

  /** Never right of or below the middle: the window after it needs room, too. */
  async read(kind: DocumentKind): Promise<Rect> {
    const { width: mostWidth, height: mostHeight } = this.screens.primary().workArea;
    const usual = { x: 0, y: 0, width: mostWidth > 1920 ? 1200 : 960, height: mostHeight - 120 };
    const kept = { ...usual, ...(this.kept.get(kind) ?? (await this.preference.get<Partial<Rect>>(keyOf(kind)))) };
    const [width, height] = [Math.min(kept.width, mostWidth), Math.min(kept.height, mostHeight)];
    // On a work area 1920 wide, a window of 960 leaves 960 free, so a kept x of 1500 becomes 480
    // and a negative one 0.
    const place = (wanted: number, most: number): number => Math.max(0, Math.min(wanted, Math.trunc(most / 2)));
    const bounds = { x: place(kept.x, mostWidth - width), y: place(kept.y, mostHeight - height), width, height };
    this.kept.set(kind, bounds);
    return bounds;
  }

  /** For a window of that kind. */
  follow(kind: DocumentKind): DocumentHooks {
    const change = (changed: Partial<Rect>): void => {
      this.kept.set(kind, { ...this.kept.get(kind)!, ...changed });
      // Each change restarts the wait, so a drag is written once, after it ends.
      clearTimeout(this.saving);
      this.saving = setTimeout(() => this.save(), saveDelayMs);
      this.saving.unref();
    };
    return { handleResize: change, handleBeforeClose: ({ x, y }) => change({ x: Math.trunc(x), y: Math.trunc(y) }) };
  }

  /**
   * All kinds share one timer, so a change in one cancels the pending save of another; hence every
   * kind is written.
   */
  private save(): void {
    for (const [kind, bounds] of this.kept) void this.preference.set(keyOf(kind), bounds);
  }
}

const keyOf = (kind: DocumentKind): string => `${kind}LETTRIO_WINDOW_BOUNDS`;
