import { EMPTY, isEmpty } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { messagesOf } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import type { EditorData } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { storageJson } from "@/renderer/pages/blackboard/storageJson";
import { Logger } from "@/renderer/platform/Logger";
import { textKeeper } from "@/renderer/platform/textKeeper";

/** On its way to the server. */
type LeavingMessage = EditorData & {
  /** With it the message may have arrived. */
  readonly token?: string | undefined;
  readonly syncToMain?: boolean;
  /** It was whole, and only waited for those before it. */
  readonly isWaiting?: boolean;
};
/** What is being written in one place, and before it what has not arrived yet. */
export type KeptDraft = EditorData & { readonly sending?: readonly LeavingMessage[] };

const logger = new Logger("renderer/pages/blackboard/drafts");

const keyOf = (id: string, vid: string, isReply: boolean): string => `$${vid}_storage${isReply ? "reply" : ""}_${id}`;

const holdsNothing = ({ data, imglist, lettrioItem, sending = [] }: KeptDraft): boolean =>
  isEmpty(data) && imglist.length === 0 && lettrioItem === undefined && sending.length === 0;

/** As it is kept; local storage gets the same. */
function describe(key: string, state: KeptDraft): string | undefined {
  const isNothing = holdsNothing(state);
  try {
    if (isNothing) localStorage.removeItem(key);
    else storageJson.setValue(key, state);
  } catch (error) {
    logger.error("a draft is kept in one place alone", error); // local storage is full
  }
  return isNothing ? undefined : JSON.stringify(state);
}

/** Keeps what is being written in a board, or below a post. Nothing is left of an empty one. */
export async function writeLocalStorage(id: string, state: KeptDraft | undefined, vid: string, isReply: boolean): Promise<void> {
  if (!id || !state?.data) return;
  const key = keyOf(id, vid, isReply);
  await textKeeper.write(key, () => describe(key, state));
}

/** The same within a second. */
export function keepDraft(id: string, state: () => KeptDraft, vid: string, isReply: boolean): void {
  const key = keyOf(id, vid, isReply);
  textKeeper.keep(key, () => describe(key, state()));
}

/** What has been kept. Local storage is older after a crash: it counts only when the other one can't be read. */
export async function readLocalStorage(id: string, vid: string, isReply: boolean): Promise<KeptDraft | undefined> {
  const key = keyOf(id, vid, isReply);
  const reading = textKeeper.read(key);
  const copy = storageJson.getValue<Partial<KeptDraft>>(key); // what is typed from now on stands there as well
  let kept: Partial<KeptDraft> | undefined;
  try {
    kept = JSON.parse((await reading) ?? "null") ?? undefined;
    if (kept && !kept.sending) kept = await withOldToken({ data: EMPTY, imglist: [], ...kept }, `${key}_sending`);
  } catch (error) {
    logger.error("a draft is read from local storage", error);
    kept = copy;
  }
  return kept && { data: EMPTY, imglist: [], ...kept };
}

/** Before messages left their editor, the token of the one on its way was kept beside the draft, with the text that it belonged to. */
async function withOldToken(draft: EditorData, key: string): Promise<KeptDraft> {
  const { text, token } = JSON.parse((await textKeeper.read(key)) ?? "{}") as { readonly text?: string; readonly token?: string };
  if (token) textKeeper.forget(key);
  return token && text === JSON.stringify(messagesOf(draft))
    ? { data: EMPTY, imglist: [], sending: [{ ...draft, token }] }
    : draft;
}
