import { onScopeDispose, shallowReactive, shallowRef } from "vue";
import { lumiq } from "@/common/lumiq";
import { DriveResult } from "@/common/wire/results";
import { isStillConverting, nextAddress, readReply } from "@/renderer/pages/preview/document/pageReply";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useWebView } from "@/renderer/platform/useWebView";

type PageMessage = { readonly func?: string; readonly data?: Readonly<Record<string, unknown>> };
/** "absent": there is nothing to show. "locked": the file has a password. */
type State = "loading" | "shown" | "absent" | "locked" | "failed";

type Host = {
  readonly content: () => { readonly fileId: string; readonly storeId: string };
  /** The server has the file no longer. */
  readonly onGone: () => void;
  readonly onLink: (address: string) => void;
  /** What the page should know once it is there. */
  readonly greeting: object;
};

const mostReloads = 30;
const reloadPauseMs = 2_000;
/** A frame says nothing of a page that it saves or that never ends. */
const longestLoadMs = 60_000;

/** The page's first texts, or nothing when it has not come: a reply of the server's is short, and a document may be very long. */
const readPage = `(() => {
  const [{ responseStatus = 0 } = {}] = performance.getEntriesByType("navigation");
  if (location.protocol === "chrome-error:" || responseStatus >= 400) return null;
  const walker = document.createTreeWalker(document.documentElement, NodeFilter.SHOW_TEXT);
  let text = "";
  while (text.length < 65536 && walker.nextNode()) text += walker.currentNode.data.slice(0, 65536 - text.length);
  return text;
})()`;

const logger = new Logger("renderer/preview/document/useDocumentPage");
const codeOf = (error: unknown): number | undefined => (error as { readonly code?: number }).code;
const isEarly = (error: unknown): boolean =>
  [DriveResult.converting, DriveResult.waitingForConversion].some((code) => code === codeOf(error));

/** A document as the page that the server makes of it, in the frame of that name. */
export function useDocumentPage(frameName: string, { content, onGone, onLink, greeting }: Host) {
  const { invoke } = usePlatform();
  const { view, on, hasFailed, show, showDocument } = useWebView(frameName);
  const state = shallowRef<State>("loading");
  const isPasswordWrong = shallowRef(false);
  /** What the page can do when it is asked. */
  const supported = shallowReactive(new Set<string>());

  /** Ends with the document, and with each new attempt. */
  let current = new AbortController();
  onScopeDispose(() => current.abort());

  function attempt(work: (signal: AbortSignal) => Promise<void>): void {
    current.abort();
    const { signal } = (current = new AbortController());
    state.value = "loading";
    supported.clear();
    work(signal).then(
      () => signal.aborted || becomeShown(),
      (error: unknown) => signal.aborted || refuse(error),
    );
  }

  function refuse(error: unknown): void {
    logger.warn("the document can't be shown:", error);
    if (codeOf(error) === DriveResult.noSuchFile) onGone();
    state.value = codeOf(error) === DriveResult.needsPassword ? "locked" : "failed";
  }

  /** What the page has told by itself holds. */
  function becomeShown(): void {
    if (state.value === "loading") state.value = "shown";
  }

  async function load(address: string, open: typeof show, signal: AbortSignal): Promise<string> {
    signal.throwIfAborted();
    const startedAt = performance.now();
    await unlessOver(open(address), signal);
    const text = hasFailed.value ? null : await view.run<string | null>(readPage);
    signal.throwIfAborted();
    if (text === null) throw new Error("the page did not load");
    logger.info(`a page has loaded in ${Math.round(performance.now() - startedAt)} ms`);
    return text;
  }

  /** "": the server is still at work. */
  const askForPage = async (password = ""): Promise<string> =>
    (await invoke("PreviewManager.preview", { ...content(), password }).catch((error: unknown) => {
      if (!isEarly(error)) throw error;
      return "";
    })) ?? "";
  const showPage = (page: string, signal: AbortSignal) => load(`/_local${new URL(page).pathname}`, showDocument, signal);

  async function openPage(signal: AbortSignal): Promise<void> {
    const page = await askForPage();
    if (page) await showPage(page, signal);
    else await waitInView(signal);
  }

  /** The server tells in the view itself how far it is, and shows the page there in the end. */
  async function waitInView(signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    let { url: address } = (await invoke("PreviewManager.convert", content())) ?? {};
    if (!address) throw new Error("the server makes no page of it");
    for (let reloads = 0; ; reloads++) {
      const reply = readReply(await load(address, show, signal));
      if (!reply) return;
      const { ret, cgi } = reply;
      if (!isStillConverting(reply)) {
        // Whoever has the whole address can read the document.
        lumiq.onEvent("preview_document_handleLoadeddata", { url: address.replace(/\?.*/s, ""), cgi, ret });
        throw Object.assign(new Error(`the server has no page: ${ret}`), { code: ret });
      }
      if (reloads === mostReloads) throw new Error("the page takes too long");
      if (reloads > 0) await pause(reloadPauseMs, signal);
      address = nextAddress(reply, address, Date.now());
    }
  }

  async function openLockedPage(password: string, signal: AbortSignal): Promise<void> {
    let page = "";
    for (let tries = 0; page === ""; tries++) {
      if (tries > mostReloads) throw new Error("the page takes too long");
      if (tries > 0) await pause(reloadPauseMs, signal);
      page = await askForPage(password);
    }
    try {
      await showPage(page, signal);
    } finally {
      await invoke("PreviewManager.forgetPage", page).catch(() => {}); // logged by the client
    }
  }

  const handlers: Readonly<Record<string, (data: NonNullable<PageMessage["data"]>) => void>> = {
    isFunc({ type, isFuncFlag }) {
      if (isFuncFlag) supported.add(String(type));
      else supported.delete(String(type));
    },
    convertHtml({ convertHtmlFlag }) {
      if (!convertHtmlFlag) state.value = "absent";
      else {
        becomeShown();
        send(greeting);
      }
    },
    isHref({ target }) {
      if (typeof target !== "string") return;
      const opening = view.takeAct().then((hasActed) => hasActed && onLink(target));
      opening.catch((error: unknown) => logger.warn("a link does not open:", error));
    },
    baseInfo: ({ engine }) => logger.info("engine:", engine),
  };
  on("hostMessage", (text) => {
    try {
      const { func = "", data } = JSON.parse(text) as PageMessage;
      if (data && Object.hasOwn(handlers, func)) handlers[func]?.(data);
    } catch (error) {
      logger.warn("the page says what nobody understands:", error);
    }
  });
  on("newWindow", onLink);

  function send(message: object): void {
    view.send(message).catch((error: unknown) => logger.warn("the page does not hear:", error));
  }

  return {
    state,
    isPasswordWrong,
    supported,
    send,
    /** The frame has to stand. */
    open(): void {
      isPasswordWrong.value = false;
      attempt(openPage);
    },
    openWith(password: string): void {
      isPasswordWrong.value = true; // unless it shows
      attempt((signal) => openLockedPage(password, signal));
    },
  };
}

/** Fails when the signal comes first. */
const pause = (ms: number, signal: AbortSignal): Promise<void> =>
  new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const timer = setTimeout(resolve, ms);
    signal.addEventListener("abort", () => {
      clearTimeout(timer);
      reject(signal.reason as Error);
    });
  });

/** A frame that is gone never ends its load. */
async function unlessOver(loading: Promise<void>, signal: AbortSignal): Promise<void> {
  const loaded = new AbortController();
  const late = pause(longestLoadMs, AbortSignal.any([signal, loaded.signal])).then(() =>
    Promise.reject(new Error("nothing comes")),
  );
  try {
    await Promise.race([loading, late]);
  } finally {
    loaded.abort();
  }
}
