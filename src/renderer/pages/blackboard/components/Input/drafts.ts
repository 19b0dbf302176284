import { EMPTY, isEmpty } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import { messagesOf, newToken } from "@/renderer/pages/blackboard/components/Input/editor/sendMessage";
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

const sendingKeyOf = (...place: Parameters<typeof keyOf>): string => `${keyOf(...place)}_sending`;

/**
 * Keeps what is about to be sent, and answers the token by which the server knows the message. After a failure or a crash nobody
 * can say whether it has arrived: the same text sent again is the same message, and stands there once.
 */
export async function keepSending(id: string, state: EditorData, vid: string, isReply: boolean): Promise<string> {
  const text = JSON.stringify(messagesOf(state));
  try {
    await writeLocalStorage(id, state, vid, isReply);
    const key = sendingKeyOf(id, vid, isReply);
    const kept = JSON.parse((await keptTexts.read(key)) ?? "{}") as { readonly text?: string; readonly token?: string };
    if (kept.text === text && kept.token) return kept.token;
    const token = newToken();
    await keptTexts.write(key, JSON.stringify({ text, token }));
    return token;
  } catch (error) {
    logger.error("a message is sent without being kept", error);
    return newToken();
  }
}

/** It has been sent. The token goes first: with it the next message of the same text would be taken for this one. */
export async function dropDraft(id: string, vid: string, isReply: boolean): Promise<void> {
  await keptTexts.remove(sendingKeyOf(id, vid, isReply));
  await writeLocalStorage(id, { data: EMPTY, imglist: [] }, vid, isReply);
}
