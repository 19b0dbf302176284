/*
 * Keeps the list of chat messages and the reading state for a support window. `read` fetches what
 * is newer than the last id seen and merges it in; `send` adds a bubble at once and leaves the
 * rest to `deliver`, which also serves for another try. Both replace the list instead of changing
 * it, because a `shallowRef` only notices a new value. It has to be called within an effect scope,
 * such as a component's setup, for the focus listener to be removed.
 */
import { onScopeDispose, shallowRef } from "vue";
import type { SupportMessage } from "@/common/contract/auxiliaryServices";
import { SupportAuthor, SupportContent } from "@/common/wire/feedback";
import { readBase64 } from "@/renderer/utils/readBase64";
import { usePlatform } from "@/renderer/platform/platform";

export type ChatMessage = {
  /** Of the bubble. */
  readonly uid: string;
  /** The server's; none before it has the message. */
  readonly id?: string;
  readonly isSelf: boolean;
  /**
   * Goes from "sending" to "sent" or "failed"; another try takes "failed" back to "sending".
   */
  readonly sendStatus: "sending" | "sent" | "failed";
  readonly username: string;
  readonly avatar: string;
  /** Of a picture its address. */
  readonly body: string;
  /** A `SupportContent`. */
  readonly type: number;
  /** In ms. */
  readonly time: number;
  /** A picture that is still on its way up. */
  readonly file?: File;
};

type User = { readonly nickname: string; readonly avatar: string };

/**
 * The server counts in seconds, the bubble in milliseconds: 5 becomes 5000.
 */
function toChatMessage(message: SupportMessage, user: User): ChatMessage {
  const isSelf = message.msg_type === SupportAuthor.member;
  return {
    uid: crypto.randomUUID(),
    id: message.id,
    isSelf,
    sendStatus: "sent",
    username: isSelf ? user.nickname : message.deal_user,
    avatar: isSelf ? user.avatar : message.image_url,
    body: message.content,
    type: message.content_type,
    time: message.time * 1000,
  };
}

/** In the server's order; what it doesn't have yet comes last. */
const placeOf = ({ id }: ChatMessage): number => (id === undefined ? Number.MAX_VALUE : Number(id));

/** The talk with the support. News are read when the window opens and whenever it gets the focus. */
export function useSupportChat() {
  const { Api, Logic } = usePlatform();
  const messages = shallowRef<readonly ChatMessage[]>([]);
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  let user: User = { nickname: "", avatar: "" };
  let after: string | undefined;
  let isReading = false;

  async function read(): Promise<void> {
    // A focus during a read is dropped, so two reads can't fetch the same news side by side.
    if (isReading) return;
    isReading = true;
    try {
      const { nickname = "", avatar = "" } = (await Logic.asyncGetUserInfo()) ?? {};
      user = { nickname, avatar };
      const { msgs = [] } = (await Api.feedbackGetList({ after })) ?? {};
      // Relies on the newest message being last. An empty answer keeps the old mark.
      after = msgs.at(-1)?.id ?? after;
      const known = new Set(messages.value.map(({ id }) => id));
      // Bubbles sent before the user was known get their name and picture here.
      const own = messages.value.map((one) => (one.isSelf ? { ...one, username: nickname, avatar } : one));
      const news = msgs.filter(({ id }) => !known.has(id)).map((one) => toChatMessage(one, user));
      // With ids 3, none and 1 the order becomes 1, 3, none. The sort is stable, so unsent bubbles
      // keep the order in which they were written.
      messages.value = [...own, ...news].toSorted((one, other) => placeOf(one) - placeOf(other));
      state.value = "ready";
    } catch {
      // Once a read has succeeded, a later failure leaves the state at "ready" and the messages in
      // view.
      if (state.value === "loading") state.value = "failed"; // logged by the client
    } finally {
      isReading = false;
    }
  }
  const readNews = (): void => void read();
  readNews();
  window.addEventListener("focus", readNews);
  onScopeDispose(() => window.removeEventListener("focus", readNews));

  const change = (uid: string, news: Partial<ChatMessage>): void => {
    messages.value = messages.value.map((one) => (one.uid === uid ? { ...one, ...news } : one));
  };

  /** Also once more, after a failure. */
  async function deliver({ uid, type, file, ...message }: ChatMessage): Promise<void> {
    change(uid, { sendStatus: "sending" });
    try {
      let { body } = message;
      if (file) {
        body = (await Api.feedbackUpload(file.name, await readBase64(file), file.type)) ?? "";
        if (!body) throw new Error("the upload was called off");
        // Clearing `file` lets another try skip the upload if only the message itself failed. For
        // that the caller must pass the bubble as it now stands in `messages`.
        change(uid, { body, file: undefined });
      }
      const { id } = (await Api.feedbackAddCase({ content: body, content_type: type })) ?? {};
      if (!id) throw new Error("the message was called off");
      // It may have come back by itself meanwhile.
      messages.value = messages.value.filter((one) => one.uid === uid || one.id !== id);
      change(uid, { id, sendStatus: "sent" });
    } catch {
      // The bubble stays in the list, so the text or picture can be sent again.
      change(uid, { sendStatus: "failed" }); // logged by the client
    }
  }

  function send(given: Pick<ChatMessage, "body" | "type" | "file">): Promise<void> {
    const own = { isSelf: true, sendStatus: "sending", username: user.nickname, avatar: user.avatar, time: Date.now() } as const;
    const message: ChatMessage = { uid: crypto.randomUUID(), ...own, ...given };
    messages.value = [...messages.value, message];
    return deliver(message);
  }

  return {
    messages,
    state,
    read,
    sendText: (body: string) => send({ body, type: SupportContent.text }),
    sendPicture: (file: File) => send({ body: "", type: SupportContent.picture, file }),
    sendAgain: deliver,
  };
}
