import { setTimeout as wait } from "node:timers/promises";
import { HY_TK_UA } from "@/common/constants/driveHost";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { Invoke } from "@/common/contract/calls";
import type { DocumentWindowOptions, ShownDocument } from "@/common/contract/documentWindows";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { documentKindOf, documentsPath, isOfFirstGeneration, readDocumentAddress } from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import type { AppWindow, Desktop } from "@/desktop/types";
import type { DocumentSession } from "@/main/faces/lettrio/DocumentSession";
import { placeBeside } from "@/main/faces/lettrio/placeBeside";
import type { EventCenter } from "@/main/lib/shellEvents";
import { BaseWindowController, faceId } from "@/main/windows/BaseWindowController";
import { followWindow, type WindowHooks } from "@/main/windows/windowHooks";

/** A document's page signs in by itself when it has to, and offline nobody waits for that. */
const patienceMs = 2_000;
const usualSize = { width: 1080, height: 720 };
const smallest = { minWidth: 680, minHeight: 480 };

export type DocumentWindowNeeds = {
  readonly desktop: Desktop;
  readonly events: EventCenter;
  readonly invoke: Invoke;
  readonly getUserAgent: () => Promise<string>;
  readonly session: DocumentSession;
};

export type DocumentHooks = WindowHooks & {
  /** Where the window stands when it closes. */
  readonly handleBeforeClose?: (position: { readonly x: number; readonly y: number }) => void;
};

/** One window for each online document: a page of ours, which holds the document in a frame. */
export class DocumentWindows extends BaseWindowController {
  /** In the order of their opening, each with what it shows, once its way there is free. */
  protected readonly documents = new Map<AppWindow, ShownDocument | undefined>();
  /** Their page is there, and hears what it is to show. */
  private readonly loaded = new WeakSet<AppWindow>();

  constructor(protected readonly needs: DocumentWindowNeeds) {
    super(faceId.docs, needs.desktop, needs.events);
  }

  /** Fails when the document has been deleted. */
  async openLettrioWindow(
    url: string,
    options: DocumentWindowOptions = {},
    hooks: DocumentHooks = {},
  ): Promise<AppWindow | undefined> {
    const path = pathOf(url);
    const id = options.id || idOf(path) || path;
    const known = this.getWindowByBizId(id);
    if (known) {
      this.showAgain(known, path);
      return known;
    }
    const window = this.openDocumentWindow(id, options, hooks);
    await Promise.all([this.lead(window, id, path, options), this.checkIsThere(window, id)]);
    return window;
  }

  private showAgain(window: AppWindow, path: string): void {
    this.whenReady(window, () => {
      window.show();
      window.focus();
    });
    const shown = this.documents.get(window);
    if (!shown) return; // it is on its way
    const url = new URL(path, shown.url).href;
    const startTime = Date.now();
    if (new URL(url).pathname === new URL(shown.url).pathname) window.page.send(LETTRIO_TYPE.URL_CHANGE, { url, startTime });
    else this.tell(window, { ...shown, url, startTime });
  }

  private openDocumentWindow(id: string, options: DocumentWindowOptions, hooks: DocumentHooks): AppWindow {
    const size = { width: options.width ?? usualSize.width, height: options.height ?? usualSize.height };
    const last = [...this.documents.keys()].at(-1);
    const area = this.desktop.screens.primary().workArea;
    const place = last ? placeBeside(last.normalBounds(), size, area) : { ...size, ...positionIn(options) };
    const window = this.createWindow("document.html", {
      id,
      title: options.name ?? "",
      background: "#FFFFFF",
      ...smallest,
      ...place,
    });
    this.documents.set(window, undefined);
    followWindow(window, hooks);
    window.on("close", () => {
      const { x, y } = window.bounds();
      hooks.handleBeforeClose?.({ x, y });
      hooks.handleClose?.(window);
    });
    window.on("closed", () => {
      this.documents.delete(window);
      hooks.handleClosed?.(window);
    });
    for (const event of ["maximize", "enterFullScreen"] as const)
      window.on(event, () => window.page.send(LETTRIO_TYPE.WINDOW_MAX, window.id));
    for (const event of ["unmaximize", "leaveFullScreen"] as const)
      window.on(event, () => window.page.send(LETTRIO_TYPE.WINDOW_MIN, window.id));
    // Our page comes again after a crash, and has forgotten what it showed.
    window.page.on("startLoading", () => this.loaded.delete(window));
    window.page.on("domReady", () => {
      this.loaded.add(window);
      this.tell(window, this.documents.get(window));
    });
    this.whenReady(window, () => {
      window.show();
      window.focus();
    });
    return window;
  }

  /** The window shows the document as soon as it is signed in there. */
  private async lead(window: AppWindow, id: string, path: string, options: DocumentWindowOptions): Promise<void> {
    const { getUserAgent, invoke, session } = this.needs;
    const startTime = Date.now();
    const signedIn = session.setDocCookies(isOfFirstGeneration(id) ? "hx" : "scrivo");
    const [server, userAgent] = await Promise.all([
      invoke("RestManager.getAdminServerConfigExport"),
      getUserAgent(),
      Promise.race([signedIn, wait(patienceMs)]),
    ]);
    if (!server?.url) {
      window.close();
      throw new Error("LettrioWindowController get connected host error");
    }
    if (!this.documents.has(window)) return; // the member has closed it
    const { name = "", isFirstLaunch = false } = options;
    const url = new URL(path, server.url).href;
    this.tell(window, { id, url, name, userAgent: `${userAgent} ${HY_TK_UA}`, isFirstLaunch, startTime });
  }

  /** Only a clear answer closes it: all else the document's own page tells. */
  private async checkIsThere(window: AppWindow, id: string): Promise<void> {
    if (!isDocument(id)) return;
    const isGone = this.needs.invoke("FileAuthManager.getFileAuth", { id, isNormalFile: false }).then(
      () => false,
      (error: unknown) => (error as { readonly code?: unknown }).code === DriveResult.documentDeleted,
    );
    if (!(await Promise.race([isGone, wait(patienceMs, false)]))) return;
    window.close();
    throw Object.assign(new Error("the document has been deleted"), { code: ErrorCode.LettrioFileWasDeleted });
  }

  private tell(window: AppWindow, shown: ShownDocument | undefined): void {
    this.documents.set(window, shown);
    if (shown && this.loaded.has(window)) window.page.send(LETTRIO_TYPE.DOCREADY, shown);
  }
}

/** The address from the documents service on: the host is this company's, whatever the address says. */
function pathOf(url: string): string {
  const at = url.toLowerCase().indexOf(`${documentsPath}/`);
  if (at < 0) throw new Error("LettrioWindowController openLettrioWindow get url prefix failed");
  return url.slice(at);
}

/** Forms have no rights of that kind. */
const isDocument = (id: string): boolean => isOfFirstGeneration(id) || !["form", undefined].includes(documentKindOf(id));

function idOf(path: string): string | undefined {
  const shown = readDocumentAddress(new URL(path, "https://drive").href);
  return shown && "id" in shown ? shown.id : undefined;
}

const positionIn = ({ x, y }: DocumentWindowOptions) => (x === undefined || y === undefined ? {} : { x, y });
