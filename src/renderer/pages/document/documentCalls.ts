import type { ServiceOf } from "@/common/contract/calls";
import type { ShownDocument } from "@/common/contract/documentWindows";
import type { OpenDocument } from "@/renderer/pages/document/documentHandlers";
import { mayTouchStore } from "@/renderer/pages/document/mayTouchStore";
import type { Failure, PageSettings } from "@/renderer/pages/document/start/messages";
import type { ChoiceOptions, useDocumentActions } from "@/renderer/pages/document/useDocumentActions";
import type { Point, useConversations } from "@/renderer/pages/document/useConversations";
import type { Platform } from "@/renderer/platform/platform";

/** What the window around the document does for it. */
export type DocumentHost = Pick<Platform, "getGlobal" | "invoke"> & {
  readonly shown: () => ShownDocument;
  readonly current: () => OpenDocument;
  /** Whether the member has clicked in the document, or pressed a key there, a moment before. Each click counts once. */
  readonly takeAct: () => Promise<boolean>;
  readonly getPermission: () => Promise<unknown>;
  readonly hideLoading: (authorVid: string) => void;
  readonly log: (line: string) => void;
  readonly setTitle: (title: string) => void;
  readonly close: () => void;
  readonly actions: ReturnType<typeof useDocumentActions>;
  readonly chats: Pick<ReturnType<typeof useConversations>, "forward" | "forwardToConversion" | "startConversation">;
  readonly openSupportPage: () => unknown;
};

const refused = -5002;
const refuse = (reason: string): Failure => ({ err_msg: reason, err_code: refused });

type Call = (host: DocumentHost, args: readonly unknown[]) => unknown;

/** What opens, copies or sends something: no script alone brings a dialog up, or anything into the clipboard. */
const afterClick =
  (call: Call): Call =>
  async (host, args) =>
    (await host.takeAct()) ? call(host, args) : refuse("the member has not asked for it");

/**
 * All that a document may ask for. Whatever it sends is forged until it is checked; which document it is, the window knows itself.
 * Nothing here reads or writes files of this machine, or touches account or settings.
 */
const calls: Readonly<Record<string, Call>> = {
  "mainProcessModule.LettrioWindowController.setDocCookies": ({ getGlobal }) =>
    getGlobal("mainProcessModule").LettrioWindowController.setDocCookies(),
  "mainProcessModule.LettrioWindowController.reportLettrioInitTime": ({ getGlobal, shown }) =>
    getGlobal("mainProcessModule").LettrioWindowController.reportLettrioInitTime(shown().id),
  "LettrioLevelDB.handle": ({ invoke, current }, [request]) => handleStored(invoke, current().id, request),
  "StatusManager.getOnLine": ({ invoke }) => withFailure(invoke("StatusManager.getOnLine")),
  localLog: ({ log }, parts) => log(JSON.stringify(parts).slice(0, mostLoggedSigns)),

  permission: ({ getPermission }) => getPermission(),
  hideLoading: ({ hideLoading }, [authorVid]) => hideLoading(textOf(authorVid)),
  title: ({ setTitle }, [title]) => setTitle(textOf(title)),
  close: ({ close }) => close(),

  "hxapp.doc.onOpenMenu": afterClick((host, [menu, settings, point]) => openMenu(host, fieldsOf(menu), settings, point)),
  "DocWindowAddon.copyLink": afterClick(({ actions }, [link, title]) =>
    link ? actions.copyLink(textOf(link, mostLinkSigns), textOf(title)) : refuse("there is no link"),
  ),
  "DocWindowAddon.saveToNimbra": afterClick(({ actions }) => actions.saveToNimbra()),
  "DocWindowAddon.selectFromNimbra": afterClick(({ actions }, [options]) => actions.selectFromNimbra(choiceOf(options))),
  "DocWindowAddon.openSupportPage": afterClick(({ openSupportPage }) => openSupportPage()),
  "HostChatBridge.openFileInNimbra": afterClick(({ actions }, [id, url]) =>
    actions.openFileInNimbra(textOf(id), textOf(url, mostLinkSigns)),
  ),
  "HostChatBridge.startConversation": afterClick(({ chats }, [vid, x, y]) =>
    chats.startConversation(textOf(vid), pointOf({ x, y })),
  ),
  "HostChatBridge.forwardToConversion": afterClick(({ chats }, [conversation, settings]) =>
    chats.forwardToConversion(textOf(fieldsOf(conversation)["conversationId"]), settingsOf(settings)),
  ),
};

/** The entries of the document's own menu that the program acts on. */
function openMenu({ actions, chats }: DocumentHost, menu: Fields, settings: unknown, point: unknown): unknown {
  const told = settingsOf(settings);
  switch (menu["menuType"]) {
    case 1:
      return actions.showAuthManageDlg(told.fileName);
    case 2:
      return chats.forward(told, pointOf(point), textOf(menu["convId"]));
    case 3:
      return actions.shareLink(told.fileName);
    case 4:
      return actions.saveToNimbra();
    default:
      return undefined;
  }
}

// ---- what may be forged

type Fields = Readonly<Record<string, unknown>>;
const mostSigns = 300;
const mostLoggedSigns = 2_000;
const mostLinkSigns = 4_000;
/** Documents begin below the window's title bar, in px. */
const titleBarHeight = 26;

const fieldsOf = (value: unknown): Fields => (typeof value === "object" && value !== null ? (value as Fields) : {});
const textOf = (value: unknown, most = mostSigns): string =>
  typeof value === "string" || typeof value === "number" ? String(value).slice(0, most) : "";
const numberOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);

const pointOf = (value: unknown): Point => {
  const { x, y } = fieldsOf(value);
  return { x: numberOf(x), y: numberOf(y) + titleBarHeight };
};
const settingsOf = (value: unknown): PageSettings => {
  const { mainKey, authorVid, fileName, vid } = fieldsOf(value);
  return { mainKey: textOf(mainKey), authorVid: textOf(authorVid), fileName: textOf(fileName), vid: textOf(vid) };
};
const choiceOf = (value: unknown): ChoiceOptions => {
  const { title, confirmButtonTitle, jumpToTopId, jumpToParentId, isJumpToLettrio } = fieldsOf(value);
  return {
    title: textOf(title) || undefined,
    confirmButtonTitle: textOf(confirmButtonTitle) || undefined,
    jumpToTopId: textOf(jumpToTopId),
    jumpToParentId: textOf(jumpToParentId),
    isJumpToLettrio: isJumpToLettrio === true,
  };
};

const mostStoredSigns = 20 * 1024 ** 2;

async function handleStored(invoke: DocumentHost["invoke"], docId: string, request: unknown): Promise<unknown> {
  if (!mayTouchStore(docId, request)) return refuse("not a key of this document");
  if ((JSON.stringify(request) ?? "").length > mostStoredSigns) return refuse("too much at once");
  return withFailure(invoke("LettrioLevelDB.handle", request as Parameters<ServiceOf<"LettrioLevelDB">["handle"]>[0]));
}

/** Documents look for a failure of the local service in its answer. */
async function withFailure(answer: Promise<unknown>): Promise<unknown> {
  try {
    return await answer;
  } catch (error) {
    const { message, code = refused } = error as { readonly message: string; readonly code?: unknown };
    return { err_msg: message, err_code: code };
  }
}

export async function answerDocument(host: DocumentHost, method: string, args: readonly unknown[]): Promise<unknown> {
  const call = Object.hasOwn(calls, method) ? calls[method] : undefined;
  if (!call) {
    host.log(`documents may not call ${method.slice(0, mostSigns)}`);
    return refuse("not allowed");
  }
  return call(host, args);
}
