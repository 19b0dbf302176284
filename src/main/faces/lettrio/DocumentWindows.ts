import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { HY_TK_UA } from "@/common/constants/driveHost";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { Invoke } from "@/common/contract/calls";
import type { DocumentWindowOptions, ShownDocument } from "@/common/contract/documentWindows";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { platformBranch } from "@/common/platformBranch";
import {
  documentAddressOf,
  documentKindOf,
  documentsPath,
  isAtDocuments,
  isOfFirstGeneration,
  readDocumentAddress,
  type TextKind,
} from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import type { AppWindow, Desktop, Rect } from "@/desktop/types";
import type { DocumentSession } from "@/main/faces/lettrio/DocumentSession";
import { placeBeside } from "@/main/windows/placeBeside";
import type { EventCenter } from "@/main/lib/shellEvents";
import { BaseWindowController, faceId, spareId } from "@/main/windows/BaseWindowController";
import { followWindow, type WindowHooks } from "@/main/windows/windowHooks";

/** A document's page signs in by itself when it has to, and offline nobody waits for that. */
const patienceMs = 2_000;
/** The document that is being opened comes first. */
const warmUpAfterMs = 1_000;
const frameLimitMs = 30_000;
const longestInitMs = 60_000;
const textKinds: readonly TextKind[] = ["word", "excel"];
const usualSize = { width: 1080, height: 720 };
const smallest = { minWidth: 680, minHeight: 480 };

export type DocumentWindowNeeds = {
  readonly desktop: Desktop;
  readonly events: EventCenter;
  readonly invoke: Invoke;
  readonly getUserAgent: () => Promise<string>;
  readonly session: DocumentSession;
  readonly corpId: () => string;
};

export type DocumentHooks = WindowHooks & {
  /** Where the window stands when it closes. */
  readonly handleBeforeClose?: (position: { readonly x: number; readonly y: number }) => void;
};

/** One window for each online document: a page of ours, which holds the document in a frame. */
export class DocumentWindows extends BaseWindowController {
  /** In the order of their opening. */
  private readonly opened = new Set<AppWindow>();
  /** What each has been told to show. */
  private readonly shown = new WeakMap<AppWindow, ShownDocument>();
  /** Their page is there, and hears it. */
  private readonly loaded = new WeakSet<AppWindow>();
  /** What is made ready for the next documents: one window after the other. */
  private warming = Promise.resolve();
  private warmingSoon: NodeJS.Timeout | undefined;
  /** Nothing is made ready any more for a member who has left. */
  private member = {};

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
    return this.openDocument(idOf(path), path, options, hooks);
  }

  protected isDocumentWindow(window: AppWindow): boolean {
    return this.opened.has(window);
  }

  private async openDocument(
    id: string,
    path: string,
    options: DocumentWindowOptions,
    hooks: DocumentHooks,
  ): Promise<AppWindow | undefined> {
    const known = this.getWindowByBizId(id);
    if (known) {
      this.showAgain(known, path);
      return known;
    }
    const window = this.openDocumentWindow(id, options, hooks);
    this.reopenWhenLost(window, () => this.openDocument(id, pathOf(this.shown.get(window)?.url ?? path), options, hooks));
    await Promise.all([this.lead(window, id, path, options), this.checkIsThere(window, id)]);
    return window;
  }

  private showAgain(window: AppWindow, path: string): void {
    this.whenReady(window, () => {
      window.show();
      window.focus();
    });
    const shown = this.shown.get(window);
    if (!shown) return; // it is on its way
    const url = new URL(path, shown.url).href;
    const startTime = Date.now();
    const isOnView = this.loaded.has(window) && new URL(url).pathname === new URL(shown.url).pathname;
    if (isOnView) window.page.send(LETTRIO_TYPE.URL_CHANGE, { url, startTime });
    else this.tell(window, { ...shown, url, startTime });
  }

  private openDocumentWindow(id: string, options: DocumentWindowOptions, hooks: DocumentHooks): AppWindow {
    const size = { width: options.width ?? usualSize.width, height: options.height ?? usualSize.height };
    const last = [...this.opened].at(-1);
    const area = this.desktop.screens.primary().workArea;
    const place = last ? placeBeside(last.normalBounds(), size, area) : { ...centred(size, area), ...positionIn(options) };
    const window = this.takeSpare(id, place) ?? this.createHolder(id, place);
    if (options.name) window.setTitle(options.name);
    this.opened.add(window);
    followWindow(window, hooks);
    window.on("close", () => {
      const { x, y } = window.bounds();
      hooks.handleBeforeClose?.({ x, y });
      hooks.handleClose?.(window);
    });
    window.on("closed", () => {
      this.opened.delete(window);
      hooks.handleClosed?.(window);
    });
    for (const event of ["maximize", "enterFullScreen"] as const)
      window.on(event, () => window.page.send(LETTRIO_TYPE.WINDOW_MAX, window.id));
    for (const event of ["unmaximize", "leaveFullScreen"] as const)
      window.on(event, () => window.page.send(LETTRIO_TYPE.WINDOW_MIN, window.id));
    this.whenReady(window, () => {
      window.show();
      window.focus();
    });
    this.warmUpSoon();
    return window;
  }

  /** Our page, with an empty frame. */
  private createHolder(id: string, place: Partial<Rect> = usualSize): AppWindow {
    const window = this.createWindow("document.html", { id, background: "#FFFFFF", ...smallest, ...place });
    // Our page comes again after a crash, and has forgotten what it showed.
    window.page.on("startLoading", () => this.loaded.delete(window));
    window.page.on("domReady", () => {
      this.loaded.add(window);
      this.tell(window, this.shown.get(window));
    });
    return window;
  }

  private takeSpare(id: string, place: Rect): AppWindow | undefined {
    const spare = this.getWindowByBizId(spareId);
    if (!spare || this.lost.has(id)) return undefined; // what comes back has a place of its own
    this.rename(spare, id);
    spare.setBounds(place);
    return spare;
  }

  /** Has the next document's window ready, and the editors' scripts in the browser's memory. */
  warmUp(): void {
    this.warm(() => {
      if (!this.getWindowByBizId(spareId)) this.createHolder(spareId);
    });
    for (const kind of textKinds) this.warm(() => this.cacheNewLettrioFrameworkWindow(kind));
  }

  /** What the member looks at comes first. */
  protected warmUpSoon(): void {
    this.warmingSoon ??= setTimeout(() => {
      this.warmingSoon = undefined;
      this.warmUp();
    }, warmUpAfterMs).unref();
  }

  /** The screen has been unlocked. */
  checkLettrioFrameworkWindow(): void {
    for (const kind of textKinds) this.frameOf(kind)?.page.send(LETTRIO_TYPE.APP_UNLOCK_SCREEN);
    if (this.isWarm()) this.warmUp();
  }

  /** The system has slept: connections of the pages that wait are gone. */
  destroyAndReInitCacheLettrioFrameworkWindow(): void {
    for (const kind of textKinds) this.renewFrame(kind);
    if (this.isWarm()) this.warmUp();
  }

  destroyAndReInitCacheLettrioFrameworkWindowByType(kind: "WORD" | "EXCEL"): void {
    this.renewFrame(kind === "EXCEL" ? "excel" : "word");
  }

  /** How long a document took from the member's wish until it stood. */
  reportLettrioInitTime(id: string): void {
    const window = this.getWindowByBizId(id);
    const shown = window && this.shown.get(window);
    if (!shown) return;
    const seconds = Math.min(Math.max(Date.now() - shown.startTime, 0), longestInitMs) / 1_000;
    const system = platformBranch().toUpperCase();
    const itemname = `lettrio_${documentKindOf(id) ?? "word"}_${system}_initTime##${seconds}s`;
    const record = { itemname, CropID: this.needs.corpId(), DocID: id };
    this.needs.invoke("ReportManager.oss", record, { biz: "lettrio" }).catch(() => {}); // logged by the client
  }

  override closeAllWindows(): Promise<void> {
    this.member = {};
    clearTimeout(this.warmingSoon);
    this.warmingSoon = undefined;
    return super.closeAllWindows();
  }

  private warm(step: () => unknown): void {
    const { member } = this;
    this.warming = this.warming
      .then(() => (member === this.member ? step() : undefined))
      .then(
        () => {},
        (error: unknown) => this.log.error("the next document will take longer", error),
      );
  }

  private isWarm(): boolean {
    return this.getWindowByBizId(spareId) !== undefined;
  }

  private frameOf(kind: TextKind): AppWindow | undefined {
    return this.getWindowByBizId(`${kind}_framework`);
  }

  private renewFrame(kind: TextKind): void {
    const old = this.frameOf(kind);
    if (!old) return;
    old.on("closed", () => this.warm(() => this.cacheNewLettrioFrameworkWindow(kind)));
    old.close();
  }

  /** An editor without a document, in a window that nobody sees. One that can't show anything is not kept. */
  private async cacheNewLettrioFrameworkWindow(kind: TextKind): Promise<void> {
    if (this.frameOf(kind)) return;
    const { member } = this;
    const [server, userAgent] = await this.askWay();
    if (member !== this.member) return;
    const window = this.createHolder(`${kind}_framework`);
    const view = window.page.webView(LETTRIO_TYPE.FRAME_NAME);
    const settled = new Promise<void>((resolve) => {
      window.on("closed", resolve);
      view?.on("failLoad", () => window.close());
      view?.on("domReady", () => {
        const isReady = view.run<boolean>("!!window.ScrivoAPI_Ready2Render").catch(() => false);
        void isReady.then((ready) => (ready ? resolve() : window.close()));
      });
    });
    const url = documentAddressOf(server, { page: "frame", kind });
    this.tell(window, { id: "", url, name: "", userAgent, isFirstLaunch: false, startTime: Date.now() });
    await Promise.race([settled, wait(frameLimitMs, undefined, { ref: false })]);
  }

  /** The window shows the document as soon as it is signed in there. */
  private async lead(window: AppWindow, id: string, path: string, options: DocumentWindowOptions): Promise<void> {
    const startTime = Date.now();
    const signedIn = this.needs.session.signIn(isOfFirstGeneration(id) ? "hx" : "scrivo");
    const way = this.askWay().catch((error: unknown) => {
      window.close();
      throw error;
    });
    const [[server, userAgent]] = await Promise.all([way, Promise.race([signedIn, wait(patienceMs)])]);
    if (!this.opened.has(window)) return; // the member has closed it
    const { name = "", isFirstLaunch = false } = options;
    this.tell(window, { id, url: new URL(path, server).href, name, userAgent, isFirstLaunch, startTime });
  }

  /** To the documents service: its server, and the name that it knows us by. */
  private async askWay(): Promise<readonly [server: string, userAgent: string]> {
    const { getUserAgent, invoke } = this.needs;
    const [server, userAgent] = await Promise.all([invoke("RestManager.getAdminServerConfigExport"), getUserAgent()]);
    if (!server?.url) throw new Error("LettrioWindowController get connected host error");
    return [server.url, `${userAgent} ${HY_TK_UA}`];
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
    if (!shown) return;
    this.shown.set(window, shown);
    if (this.loaded.has(window)) window.page.send(LETTRIO_TYPE.DOCREADY, shown);
  }
}

/** The address from the documents service on: the host is this company's, whatever the address says. */
function pathOf(url: string): string {
  const [, page = ""] = new RegExp(`${documentsPath}(/.*)`, "is").exec(url) ?? [];
  const address = new URL(documentsPath + page, "https://drive");
  if (!isAtDocuments(address)) throw new Error("LettrioWindowController openLettrioWindow get url prefix failed");
  return address.pathname + address.search + address.hash;
}

/** Forms have no rights of that kind. */
const isDocument = (id: string): boolean => isOfFirstGeneration(id) || !["form", undefined].includes(documentKindOf(id));

/**
 * What a window is known by. The address alone says which document it shows: whoever has written a link may name another one beside
 * it. New forms look alike at first, and have a window each.
 */
function idOf(path: string): string {
  const shown = readDocumentAddress(`https://drive${path}`);
  if (shown?.page === "newForm") return randomUUID();
  return (shown && "id" in shown && shown.id) || path;
}

const centred = ({ width, height }: Pick<Rect, "width" | "height">, area: Rect): Rect => ({
  x: area.x + Math.max(0, Math.round((area.width - width) / 2)),
  y: area.y + Math.max(0, Math.round((area.height - height) / 2)),
  width,
  height,
});

const positionIn = ({ x, y }: DocumentWindowOptions) => (x === undefined || y === undefined ? {} : { x, y });
