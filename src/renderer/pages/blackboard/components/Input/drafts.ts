import { EMPTY, isEmpty } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import type { EditorData } from "@/renderer/pages/blackboard/components/Input/inputProps";
import { storageJson } from "@/renderer/pages/blackboard/storageJson";
import { keptTexts } from "@/renderer/platform/keptTexts";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/pages/blackboard/drafts");

const keyOf = (id: string, vid: string, isReply: boolean): string => `$${vid}_storage${isReply ? "reply" : ""}_${id}`;

const holdsNothing = ({ data, imglist, lettrioItem }: EditorData): boolean =>
  isEmpty(data) && imglist.length === 0 && lettrioItem === undefined;

/** Keeps what is being written in a board, or below a post. Nothing is left of an empty one. */
export async function writeLocalStorage(id: string, state: EditorData | undefined, vid: string, isReply: boolean): Promise<void> {
  if (!id || !state?.data) return;
  const key = keyOf(id, vid, isReply);
  const isNothing = holdsNothing(state);
  try {
    if (isNothing) localStorage.removeItem(key);
    else storageJson.setValue(key, state);
  } catch (error) {
    logger.error("a draft is kept in one place alone", error); // local storage is full
  }
  if (isNothing) await keptTexts.remove(key);
  else await keptTexts.write(key, JSON.stringify(state));
}

/** What `writeLocalStorage` has kept. Local storage is older after a crash: it counts only when the other one can't be read. */
export async function readLocalStorage(id: string, vid: string, isReply: boolean): Promise<EditorData | undefined> {
  const key = keyOf(id, vid, isReply);
  let kept: Partial<EditorData> | undefined;
  try {
    kept = JSON.parse((await keptTexts.read(key)) ?? "null") ?? undefined;
  } catch (error) {
    logger.error("a draft is read from local storage", error);
    kept = storageJson.getValue<Partial<EditorData>>(key);
  }
  return kept && { data: EMPTY, imglist: [], ...kept };
}

/** It has been sent. */
export const dropDraft = (id: string, vid: string, isReply: boolean): Promise<void> =>
  writeLocalStorage(id, { data: EMPTY, imglist: [] }, vid, isReply);
