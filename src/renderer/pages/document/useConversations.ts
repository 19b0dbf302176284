/*
 * Keeps the list of chats about the document on view and sends the member's wishes about them to
 * Halyx. Shell events add, change and remove list entries, and records of other documents are
 * ignored. Most requests go through tryTo, which logs a failure and tells the member instead of
 * rejecting. Forwarding first has describe gather the document's details, its share code among
 * them. The current document is asked for afresh through current(), because the frame may move to
 * another one at any time.
 */
import { computed, shallowRef } from "vue";
import type { ShownDocument } from "@/common/contract/documentWindows";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { LogicError } from "@/common/error/LogicError";
import { Vorlix_AdminLogType as LogType } from "@/common/wire/account";
import { documentKindOf } from "@/common/wire/documents";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { getDocHandler, isScrivoDoc, type OpenDocument } from "@/renderer/pages/document/documentHandlers";
import type { PageSettings } from "@/renderer/pages/document/start/messages";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

export type Conversation = {
  readonly conversationId: string;
  readonly conversationName: string;
  readonly unreadCount: number;
};
export type Point = { readonly x: number; readonly y: number };

type ChatRecord = {
  readonly data?: Partial<Readonly<Record<"docId" | "conversationId" | "conversationName", string>>> & {
    readonly unreadCount?: number;
  };
};

/** How Halyx counts the kinds of programs that a document comes from. */
const platformType = 3;
/**
 * The one ret for which startConversation shows a message; its other failures are only logged.
 */
const noChat = -3;
const logger = new Logger("renderer/document/useConversations");

/** The chats about the document on view, in Halyx. */
export function useConversations(current: () => OpenDocument, opened: () => ShownDocument | undefined) {
  const platform = usePlatform();
  const { Api, AppIPC, EventsCenter, Logic, standAlone } = platform;
  const { toast } = useMessages();
  const tellFailure = useFailureNote();
  const conversationList = shallowRef<readonly Conversation[]>([]);

  /** Without Halyx there is nobody to send it on. */
  const showForward = shallowRef(false);
  standAlone
    .checkIsStandalongLogin()
    .then((isAlone) => (showForward.value = !isAlone))
    .catch((error: unknown) => logger.error("nobody knows whether there is a Halyx", error));

  /** The chat from which the document was made or opened. Where it has led by itself, its address may name any. */
  const origin = computed(() => {
    const { id, url } = opened() ?? {};
    // Only the address that was opened counts, and only while that document is still on view.
    // Otherwise the query is empty and so are both fields of the origin.
    const query = new URLSearchParams(url && id === current().id ? new URL(url).search : "");
    // An empty value counts as missing: "createFromConvId=&conversationid=6" gives "6".
    const valueOf = (name: string, other: string): string => query.get(name) || query.get(other) || "";
    return {
      conversationId: valueOf("createFromConvId", "conversationid"),
      conversationName: valueOf("createFromConvName", "conversationname"),
    };
  });

  useShellEvent(EventsCenter.unreadCountChange, (_event, record) => {
    const { docId, conversationId = "", conversationName = "", unreadCount = 0 } = (record as ChatRecord).data ?? {};
    if (docId !== current().id || conversationId === "") return;
    const { value: known } = conversationList;
    const at = known.findIndex((one) => one.conversationId === conversationId);
    // A record without a name keeps the one already known. For a new chat, at is -1 and known[-1]
    // is undefined, so the id serves as its name.
    const name = conversationName || known[at]?.conversationName || conversationId;
    const changed = { conversationId, conversationName: name, unreadCount: Number(unreadCount) };
    // A shallowRef notices only a new array, so the list is replaced and not changed in place. A
    // known chat keeps its position.
    conversationList.value = at < 0 ? [...known, changed] : known.with(at, changed);
  });
  useShellEvent(EventsCenter.closeDiscussWindow, (_event, record) => {
    const { docId, conversationId } = (record as ChatRecord).data ?? {};
    if (docId === current().id) drop(conversationId);
  });
  const drop = (id: string | undefined): void =>
    void (conversationList.value = conversationList.value.filter(({ conversationId }) => conversationId !== id));

  async function ask(name: `halyx/${string}`, fields: object): Promise<void> {
    // The handle is fetched for each request, and stands last so that no field can override it.
    const hwnd = await Logic.getFocusWindowHandle();
    await AppIPC.request(name, { docId: current().id, ...fields, hwnd });
  }
  /** Whoever has begun something that Halyx carries on has to know when it can't. */
  async function tryTo(act: () => Promise<unknown>): Promise<void> {
    // The returned promise resolves even when act has failed, so callers can't learn the outcome
    // from it.
    try {
      await act();
    } catch (error) {
      logger.error("Halyx does not do it", error);
      tellFailure(error);
    }
  }

  async function describe({ mainKey, authorVid, fileName }: PageSettings) {
    // Read before the first await, so that id and name belong to the same document even if the
    // frame moves on while the share code is fetched.
    const { id: docId, name } = current();
    const docType = mainKey !== "" || documentKindOf(docId) === "excel" ? 1 : 0;
    const shareCode = (await getDocHandler(current(), platform).getShareCode()) ?? "";
    return { docId, creatorVid: authorVid, title: fileName || name, docType, shareCode, platformType };
  }

  const forwardTo = ({ conversationId, conversationName }: Omit<Conversation, "unreadCount">, settings: PageSettings) =>
    tryTo(async () => {
      const fields = { conversationId, conversationName, documents: [await describe(settings)] };
      await AppIPC.request("halyx/forward2SpecialHalyxConv", fields);
    });

  return {
    conversationList,
    origin,
    showForward,
    // With no file name or mainKey given, describe falls back on the document's current name, and
    // its kind alone decides docType.
    share: () => forwardTo(origin.value, { mainKey: "", authorVid: current().authorVid, fileName: "", vid: "" }),
    openDiscuss: ({ conversationId }: Conversation) => tryTo(() => ask("halyx/showDiscussWindow", { conversationId })),
    destroyDiscuss: (conversationId: string) =>
      tryTo(async () => {
        await ask("halyx/destroyDiscussWindow", { conversationId });
        // Only after Halyx has agreed: if the request fails, the chat stays in the list.
        drop(conversationId);
      }),

    /** Halyx asks for the chat. */
    forward: (settings: PageSettings, point: Point, convId: string) =>
      tryTo(async () => {
        const document = await describe(settings);
        // Scrivo documents are sent without a position; for the others the clicked point goes
        // along.
        const place = isScrivoDoc(document.docId) ? {} : { positionX: point.x, positionY: point.y };
        const hwnd = await Logic.getFocusWindowHandle();
        const fields = { menuType: 2, convId, ...document, ...place, hwnd };
        // Thrown inside tryTo, so the member gets the failure note and nothing is sent or
        // reported.
        if (!Logic.getHalyxAppOnlineStatus()) throw new LogicError({ code: ErrorCode.HalyxGone });
        await AppIPC.request("halyx/showForwardDialogForLettrio", fields, { needCallback: false });
        Api.reportAdminLog({ logType: LogType.kAdminLogForward, docId: document.docId }).catch(() => {}); // logged by the client
      }),
    /** Only into a chat that the member sees here. */
    async forwardToConversion(conversationId: string, settings: PageSettings): Promise<void> {
      // The list comes first, so its name wins when the origin is the same chat. An origin without
      // a chat has the id "", which an empty conversationId would match; the check below rules
      // that out.
      const shown = [...conversationList.value, origin.value].find((one) => one.conversationId === conversationId);
      if (shown && conversationId !== "") await forwardTo(shown, settings);
    },
    async startConversation(vid: string, { x, y }: Point): Promise<void> {
      const hwnd = await Logic.getFocusWindowHandle();
      // The point is relative to the window, so the window's place on the screen is added. With
      // screenX 100 and x 20.6, positionX is 120.
      const place = { positionX: Math.trunc(window.screenX + x), positionY: Math.trunc(window.screenY + y) };
      const fields = { docId: current().id, ...place, vid, hwnd, platformType };
      const answer = AppIPC.request<{ ret?: number }>("halyx/startConversation", fields, { slient: true, retryNum: 0 });
      const ret = await answer.then(
        (reply) => reply.ret,
        (error: unknown) => {
          logger.error("startConversation err:", error);
          // The code may come with a reply or with an error; both lead to the same check below.
          return (error as { readonly ret?: number }).ret;
        },
      );
      if (ret === noChat) toast({ type: "error", message: "当前联系人不支持发起聊天" });
    },
  };
}
