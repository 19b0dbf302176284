/*
 * Gives a document's scripts the functions they look for and turns their calls into messages on a
 * HostChannel. In createProgramBridges, ask waits for an answer while tell drops both answer and
 * failure. followPage joins the two directions: permissions come in, the title and the wish to
 * close go out. Settings and header are looked up on window only when needed, because all this is
 * set up before the document's first script runs.
 */
import type { HostChannel } from "@/renderer/pages/document/start/HostChannel";
import { isFailure, type PageSettings } from "@/renderer/pages/document/start/messages";
import { placeContent } from "@/renderer/pages/document/start/placeContent";

type DocumentPage = {
  readonly settings?: Partial<PageSettings>;
  readonly headerbar?: { readonly updatePerm?: (permission: unknown) => void };
  readonly ScrivoAPI?: { readonly updatePremt?: (docId: string, permission: unknown) => void };
  /** Where the page finds the permission when its header comes later. */
  initPermType?: unknown;
};

const page = window as unknown as DocumentPage;
const ignore = (): void => {};

/**
 * Read anew at each call, as the page may fill its settings after the bridges are built. A missing
 * field becomes an empty string, and a numeric authorVid of 7 becomes "7".
 */
export const readSettings = (): PageSettings => {
  const { mainKey = "", authorVid = "", fileName = "", vid = "" } = page.settings ?? {};
  return { mainKey: String(mainKey), authorVid: String(authorVid), fileName: String(fileName), vid: String(vid) };
};

type Choice = Readonly<Record<string, unknown>> & { readonly confirmHandler?: (files: unknown) => void };

/** The program's own functions, in the places where documents look for them. */
export function createProgramBridges(channel: HostChannel) {
  const ask = (method: string, ...args: unknown[]): Promise<unknown> => channel.invoke(method, ...args);
  const tell = (method: string, ...args: unknown[]): void => void ask(method, ...args).catch(ignore); // logged there
  let point = { x: 0, y: 0 };
  // The capture phase sets the point before the page's own click handlers run, so a menu opened
  // from one gets the place of that very click. Before the first click it is 0, 0.
  addEventListener("click", ({ pageX: x, pageY: y }) => (point = { x, y }), true);

  return {
    DocWindowAddon: {
      copyLink: (link: string, title = ""): void => tell("DocWindowAddon.copyLink", link, title),
      saveToNimbra: (): void => tell("DocWindowAddon.saveToNimbra"),
      // The handler stays on this side: the receiver parses calls as JSON, which holds no
      // functions.
      selectFromNimbra({ confirmHandler = ignore, ...options }: Choice = {}): void {
        const chosen = ask("DocWindowAddon.selectFromNimbra", options);
        // An answer that is no array, such as a failure object, doesn't reach the handler. The
        // catch also covers a handler that throws.
        chosen.then((files) => Array.isArray(files) && confirmHandler(files)).catch((error: unknown) => console.error(error));
      },
      openSupportPage: (): void => tell("DocWindowAddon.openSupportPage"),
      hideLoading(): void {
        placeContent();
        tell("hideLoading", readSettings().authorVid);
      },
    },
    HostChatBridge: {
      openFileInNimbra: (fileId: string, url: string): void => tell("HostChatBridge.openFileInNimbra", fileId, url),
      startConversation: (vid: string, x: number, y: number): void => tell("HostChatBridge.startConversation", vid, x, y),
      forwardToConversion: (conversation: object): void =>
        tell("HostChatBridge.forwardToConversion", conversation, readSettings()),
    },
    TalkoraJSBridge: {
      async invoke(name: string, args: object = {}, onAnswer: (answer: object) => void = ignore): Promise<void> {
        const end = (state: "ok" | "error", answer: object): void =>
          onAnswer({ errMsg: `${name}:${state}`, err_msg: `${name}:${state}`, ...answer });
        if (name !== "hxapp.doc.onOpenMenu") return end("error", { result: `not method ${name}` });
        let result: unknown;
        try {
          result = await ask(name, args, readSettings(), point);
        } catch (error) {
          return end("error", { error });
        }
        // A refusal can arrive as an ordinary value, so the catch above doesn't see it.
        if (isFailure(result)) end("error", { error: new Error(result.err_msg) });
        else end("ok", { result });
      },
    },
    /** Comments are the page's own: the host's chats are offered by the program. */
    switchSettings: { doc_discuss_disable: true },
  };
}

/** Keeps our page and the document's in step. */
export function followPage(channel: HostChannel): void {
  const tell = (method: string, ...args: unknown[]): void => void channel.invoke(method, ...args).catch(ignore); // logged there
  window.close = () => tell("close"); // in a frame it would do nothing

  channel.on("permission_change", ({ docId, docAuth }: { readonly docId: string; readonly docAuth: number }) =>
    page.ScrivoAPI?.updatePremt?.(docId, docAuth),
  );
  const begin = async (): Promise<void> => {
    let title = "";
    const tellTitle = (): void => {
      // The observer fires for other changes in the head too; only a title that differs from the
      // last one sent is told.
      if (document.title !== title) tell("title", (title = document.title));
    };
    new MutationObserver(tellTitle).observe(document.head, { childList: true, characterData: true, subtree: true });
    tellTitle();
    const permission = await channel.invoke("permission").catch(ignore);
    if (permission === undefined || isFailure(permission)) return;
    if (page.headerbar?.updatePerm) page.headerbar.updatePerm(permission);
    else page.initPermType = permission;
  };
  // The head must stand before begin can observe it.
  document.addEventListener("DOMContentLoaded", () => void begin());
}
