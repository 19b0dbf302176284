import type { Undo } from "@/common/cleanup";
import type { Preparer } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import type { UserAct } from "@/desktop/page/messages";

/** Named so by us alone: a page can't make a script world of that name. */
const worldName = "shell";
const freshMs = 5_000;

/** Has the bridge listen to the user, too, where the page's scripts don't reach it. */
export const hearUser =
  (bridge: string): Preparer =>
  (target) =>
    showsDocuments(target)
      ? [
          target.send("Runtime.addBinding", { name: "tellAct", executionContextName: worldName }),
          target.send("Page.addScriptToEvaluateOnNewDocument", { source: bridge, worldName }),
        ]
      : [];

const showsDocuments = ({ info }: Target): boolean => info.type === "page" || info.type === "iframe";

export const onUserAct = (target: Target, handler: (act: UserAct) => void): Undo =>
  target.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name === "tellAct") handler(JSON.parse(payload) as UserAct);
  });

/** Each click of the user's, and each key, opens one new window or does one other thing, if the page wants it soon. */
export class ActRight {
  private actedAtMs = -Infinity;

  follow(target: Target): void {
    onUserAct(target, () => (this.actedAtMs = performance.now()));
  }

  take(): boolean {
    const isFresh = performance.now() - this.actedAtMs < freshMs;
    this.actedAtMs = -Infinity;
    return isFresh;
  }
}

type PageRight = { mayBegin: boolean; readonly frames: Set<string> };

/** A page may send one file unasked, as many do that mean it well, and then one for each time that the user acts in it. */
export class DownloadRights {
  private readonly pages = new Map<Target, PageRight>();

  follow(target: Target): void {
    if (!showsDocuments(target)) return;
    const page = pageAround(target);
    const right = this.pages.get(page) ?? { mayBegin: true, frames: new Set() };
    this.pages.set(page, right);
    right.frames.add(target.info.targetId);
    target.on("Page.frameAttached", ({ frameId }) => right.frames.add(frameId));
    onUserAct(target, () => (right.mayBegin = true));
    if (target === page) target.onDetached(() => this.pages.delete(page));
  }

  take(frameId: string): boolean {
    const right = [...this.pages.values()].find(({ frames }) => frames.has(frameId));
    if (!right?.mayBegin) return false;
    right.mayBegin = false;
    return true;
  }
}

const pageAround = (target: Target): Target =>
  target.info.type === "page" || !target.parent ? target : pageAround(target.parent);
