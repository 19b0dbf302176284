/*
 * Looks, a second after it was asked to, whether a list with rows has really reached the document,
 * and logs and reports it when not. The caller gets back a function to call as often as it likes,
 * and `read` is called only when the check runs, so it judges the state of that moment.
 */
import { nextTick, onScopeDispose } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const pauseMs = 1000;
const Missing = { rows: 24, content: 25, firstRow: 26 } as const;

type Shown = {
  readonly list: readonly UIFileItem[];
  readonly drawn: readonly UIFileItem[];
  readonly content: HTMLElement | null;
};

/** Tells us of lists that have rows and show none: a member sees an empty folder then, and fears for the files. */
export function useDisplayCheck(read: () => Shown): () => void {
  const { Api } = usePlatform();
  const logger = new Logger("useDisplayCheck");
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  function findMissing({ list, drawn, content }: Shown): number | undefined {
    if (list.length === 0) return undefined;
    if (drawn.length === 0) return Missing.rows;
    if (!content) return Missing.content;
    return document.getElementById(`fileList_item_${drawn[0]?.fileItemId}`) ? undefined : Missing.firstRow;
  }

  async function check(): Promise<void> {
    await nextTick();
    const shown = read();
    const sublogid = findMissing(shown);
    if (sublogid === undefined) return;
    logger.error(` virtualMode fileListLen is ${shown.list.length}; but visibleFileListLen is ${shown.drawn.length}`);
    await Api.moniter({ sublogid }, { biz: "nimbra_IDKey" });
  }

  return () => {
    // Calls within the pause share one check and do not put it off; the timer is emptied before
    // the check, so that a later call can plan another.
    timer ??= setTimeout(() => {
      timer = undefined;
      void check();
    }, pauseMs);
  };
}
