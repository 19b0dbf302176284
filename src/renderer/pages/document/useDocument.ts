import { computed, onScopeDispose, shallowRef, watch } from "vue";
import type { ShownDocument } from "@/common/contract/documentWindows";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { documentsPath, isAtDocuments, readDocumentAddress, withoutChoices } from "@/common/wire/documents";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { answerDocument, type DocumentHost } from "@/renderer/pages/document/documentCalls";
import type { OpenDocument } from "@/renderer/pages/document/documentHandlers";
import type { DocumentCall, HostEvent, HostMessage } from "@/renderer/pages/document/start/messages";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useRetries } from "@/renderer/platform/useRetries";
import { useStore } from "@/renderer/platform/useStore";
import { useWebView } from "@/renderer/platform/useWebView";

const logger = new Logger("renderer/document/useDocument");
/** Within that time a document is brought back once by itself. */
const calmMs = 60_000;
/** A page that shows and never says so. */
const longestLoadingMs = 30_000;

/** That a page may have logged: one that never stops must not fill the disk. */
const mostLines = 5_000;

type State = "loading" | "shown" | "offline" | "failed";
/** What the document gets beside the view's own affairs. */
type Help = Omit<DocumentHost, "getGlobal" | "invoke" | "shown" | "current" | "takeAct" | "hideLoading" | "log" | "setTitle">;

/** The document in the frame of that name: from the page's wish to the calls that it answers. */
export function useDocument(frameName: string) {
  const { EventsCenter, Logic, getGlobal, invoke } = usePlatform();
  const { status } = useStore().state;
  const { toast } = useMessages();
  const { view, on, show } = useWebView(frameName);
  const state = shallowRef<State>("loading");
  const shown = shallowRef<ShownDocument>();
  const address = shallowRef("");
  const title = shallowRef("");
  const authorVid = shallowRef("");
  const startScript = fetch("/document.js").then((answer) => answer.text());
  let broughtBackAtMs = -Infinity;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let hasAsked = false;
  let linesLeft = mostLines;

  /** The drive server alone has documents, and only below that path. */
  const serviceOf = ({ url }: ShownDocument): string => `${new URL(url).origin}${documentsPath}/`;
  const isAtService = (url: string): boolean =>
    shown.value !== undefined && url.startsWith(serviceOf(shown.value)) && isAtDocuments(new URL(url));

  /** A link may have led to it, or one in the page: its own address says what it is. One that doesn't say is nobody's. */
  const current = computed<OpenDocument>(() => {
    const { id: wantedId = "", url: wantedUrl = "" } = shown.value ?? {};
    const at = readDocumentAddress(address.value || wantedUrl);
    const isWanted = address.value === "" || address.value === wantedUrl;
    const id = (at && "id" in at && at.id) || (isWanted ? wantedId : "");
    const shareCode = at?.page === "document" ? (at.shareCode ?? "") : "";
    return { id, shareCode, name: title.value || (shown.value?.name ?? ""), authorVid: authorVid.value };
  });

  async function open(document = shown.value): Promise<void> {
    if (!document) return;
    shown.value = document;
    address.value = title.value = authorVid.value = "";
    state.value = "loading";
    clearTimeout(patience);
    await load(document);
  }

  async function load(document: ShownDocument): Promise<void> {
    const { url, userAgent } = document;
    await show(url, { userAgent, startScript: { source: await startScript, below: serviceOf(document) }, mayPrint: true });
  }

  function hideLoading(): void {
    clearTimeout(patience);
    if (state.value === "loading") state.value = "shown";
  }

  /** Once by itself; what fails again so soon is the member's decision. */
  function bringBack(): void {
    const atMs = performance.now();
    if (atMs - broughtBackAtMs < calmMs) state.value = "failed";
    else void open();
    broughtBackAtMs = atMs;
  }

  /** A script alone opens nothing. */
  function openElsewhere(url: string): void {
    const { origin } = new URL(shown.value?.url ?? "about:blank");
    const wanted = URL.canParse(url) && new URL(url).origin === origin ? readDocumentAddress(url) : undefined;
    const { LettrioSchemaProtocolController: documents } = getGlobal("mainProcessModule");
    const follow = async (): Promise<unknown> => {
      if (wanted && "id" in wanted) return documents.openlettrio({ id: wanted.id, url: withoutChoices(url) });
      if (wanted?.page === "shareLink") return Logic.openSharedDocument(url);
      return /^https?:/i.test(url) && Logic.openSchemaUrl(url);
    };
    follow().catch((error: unknown) => {
      logger.error("an address did not open", error);
      // Of all else the shell tells.
      if ((error as { readonly code?: unknown }).code === ErrorCode.LettrioFileWasDeleted)
        toast({ type: "error", message: "该文档已被删除" });
    });
  }

  /** Nobody else's page stands in a document's window. */
  async function leaveFor(url: string): Promise<void> {
    if (!(await view.takeAct())) return bringBack();
    openElsewhere(url);
    await open();
  }

  on("navigated", (url) => {
    address.value = url;
    authorVid.value = "";
    hasAsked = false;
    linesLeft = mostLines;
    if (isAtService(url)) {
      if (state.value === "offline") state.value = "loading";
      clearTimeout(patience);
      patience = setTimeout(hideLoading, longestLoadingMs);
      return;
    }
    void leaveFor(url);
  });
  // One that only says why it shows nothing never says that it is ready.
  on("finishLoad", () => hasAsked || hideLoading());
  on("newWindow", openElsewhere);
  on("crashed", bringBack);
  on("failLoad", (_reason, url) => {
    if (!isAtService(url)) return void leaveFor(url);
    clearTimeout(patience);
    state.value = "offline";
  });
  /** What is said of the failure stays until something else can be shown. */
  const tryAgain = (): void => {
    if (state.value === "offline" && shown.value) void load(shown.value);
  };
  watch(() => status.onLine, tryAgain);
  useRetries(() => state.value === "offline", tryAgain);

  const log = (line: string): void => {
    if (linesLeft-- > 0) logger.info("[preload]", line);
  };

  /** From now on the document's calls are answered. */
  const answerWith = (help: Help): void =>
    on("hostMessage", (text, origin) => {
      const document = shown.value;
      if (!document || origin !== new URL(document.url).origin || !isAtService(address.value)) return;
      const call = readCall(text);
      if (!call) return;
      const { id, method, args } = call;
      hasAsked ||= !ownCalls.has(method);
      const setTitle = (text: string): void => void (title.value = text);
      const host = {
        ...help,
        takeAct: () => view.takeAct(),
        log,
        getGlobal,
        invoke,
        shown: () => document,
        current: () => current.value,
        hideLoading(author: string) {
          authorVid.value = author;
          hideLoading();
        },
        setTitle,
      };
      answerDocument(host, method, args).then(
        (value) => tell({ lettrio: true, id, value }),
        (error: unknown) => tell({ lettrio: true, id, error: String((error as Error | undefined)?.message ?? error) }),
      );
    });

  function tell(message: HostMessage): void {
    view.send(message).catch((error: unknown) => logger.warn("the document does not hear:", error));
  }
  const tellEvent = (event: HostEvent): void => tell({ lettrio: true, ...event });

  const onReady = (_event: object, document: ShownDocument): void =>
    void open(document).catch((error: unknown) => logger.error("the document did not load", error));
  const onUrl = (event: object, value: { readonly url: string; readonly startTime: number }): void => {
    const wanted = readDocumentAddress(value.url);
    // A link in its text may have led to another document meanwhile.
    const isLeft = wanted && "id" in wanted && wanted.id !== "" && wanted.id !== current.value.id;
    if (isLeft && shown.value) onReady(event, { ...shown.value, ...value });
    else tellEvent({ event: "url_change", value });
  };
  const onNetwork = (_event: object, value: boolean): void => tellEvent({ event: "network_change", value });
  onScopeDispose(() => {
    clearTimeout(patience);
    listen("off");
  });
  function listen(mode: "on" | "off"): void {
    EventsCenter.documentReady(mode, onReady);
    EventsCenter.documentUrlChange(mode, onUrl);
    EventsCenter.documentNetworkChange(mode, onNetwork);
  }

  return {
    state,
    shown,
    current,
    address,
    open,
    openElsewhere,
    answerWith,
    tellEvent,
    /** Whenever a page stands. Before that its frame may still change hands, and would keep no focus. */
    onDomReady: (act: () => void): void => on("domReady", act),
    /** The frame has to stand. */
    listen: (): void => listen("on"),
  };
}

/** The start script's: the page may know nothing of the program. */
const ownCalls: ReadonlySet<string> = new Set(["permission", "title"]);

function readCall(text: string): DocumentCall | undefined {
  try {
    const { id, method, args } = JSON.parse(text) as Partial<DocumentCall>;
    if (typeof id === "number" && typeof method === "string" && Array.isArray(args)) return { id, method, args };
  } catch {} // not ours
  return undefined;
}
