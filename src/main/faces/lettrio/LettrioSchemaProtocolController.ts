/*
 * Turns links into commands and runs them: opening, sharing, creating, and showing the main
 * window, the form window or the template store. Work that needs a member goes through one
 * MemberWish, so it waits for the sign-in and may be dropped for a later wish. Links with an
 * address, share codes and new documents all end in openlettrio, which picks the window's place
 * and tells of failures. Errors are thrown on after they are shown, and run logs them at the end.
 */
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { WantedDocument } from "@/common/contract/documentWindows";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { Logger } from "@/common/logsink";
import { platformBranch } from "@/common/platformBranch";
import type { SchemeUrl } from "@/common/schemeUrl";
import {
  documentAddressOf,
  documentKindOf,
  readDocumentAddress,
  withoutChoices,
  type DocumentKind,
} from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import type { AppWindow } from "@/desktop/types";
import { DocumentBounds } from "@/main/faces/lettrio/DocumentBounds";
import type { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { ShellModule } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";
import { broadcast } from "@/main/windows/broadcast";
import { faceLooks } from "@/main/windows/faceLooks";
import { MemberWish } from "@/main/windows/MemberWish";

type Query = SchemeUrl["query"];
type Source = { readonly from?: string };

/** A double click makes one document. */
const creationPauseMs = 200;

/** Why the server leads nobody to a shared document. */
const refusals: ReadonlyMap<unknown, string> = new Map([
  [DriveResult.notAllowed, "没有权限查看该文档"],
  [DriveResult.documentDeleted, "该文档已被删除"],
]);

/** The commands of links to online documents, and the road that leads to each document, whoever opens it. */
export class LettrioSchemaProtocolController implements ShellModule<"LettrioSchemaProtocolController"> {
  private readonly log = new Logger("LettrioSchemaProtocolController");
  private readonly bounds: DocumentBounds;
  /**
   * Lets the first creation pass, however early it comes.
   */
  private lastCreationMs = -Infinity;
  private readonly wish: MemberWish;

  constructor(
    private readonly shell: Shell,
    private readonly windows: LettrioWindowController,
  ) {
    this.wish = new MemberWish(shell);
    this.bounds = new DocumentBounds(shell.preference, shell.desktop.screens);
  }

  openURL({ pathname, query }: SchemeUrl, isFirstLaunch = false): void {
    // Finding is apart from running: an unknown path gives undefined and ends in the log, before
    // anything has been done.
    const command = this.findCommand(pathname, query, isFirstLaunch);
    if (command) this.run(command);
    else this.log.error(`LettrioSchemaProtocolController:_callOpenUrl, url.pathname[${pathname}] not support`);
  }

  /** Nobody waits for a command; what it comes to is logged, and told where the member has to know. */
  run(command: () => unknown): void {
    // The async wrapper turns an immediate throw into a rejection, so that both kinds of failure
    // reach the log.
    void (async () => command())().catch((error: unknown) => this.log.error("a command has failed", error));
  }

  private findCommand(pathname: string, query: Query, isFirstLaunch: boolean): (() => unknown) | undefined {
    // Missing values become empty strings. For "/openmain" that matters: an empty source is
    // counted as a start from the application.
    const { id = "", url = "", from = "" } = query;
    switch (pathname) {
      case "/openlettrio":
        return () => this.openLinked(query, isFirstLaunch);
      case "/openlettriobyauthpage":
        return () => this.openlettriobyauthpage(url);
      case "/showlettrio":
        // Such a link carries an id alone, so the address is built from it.
        return () => this.openlettrio({ id, url: addressOf(id) });
      case "/create":
        return () => this.create(query);
      case "/openmain":
        return () => this.openMain(from);
      case "/template": {
        const { createFromConvName, createFromConvId, type: focusTab = "" } = query;
        return () => this.openTemplateStore({ createFromConvName, createFromConvId, focusTab });
      }
      case "/formTemplate":
        return () => this.wish.whenSignedIn(() => this.windows.openMainFormWindow(false, query));
      default:
        return undefined;
    }
  }

  /** Opens the document's window, or raises it. Nothing when another one has been wished for before the sign-in. */
  async openlettrio(document: WantedDocument, { from }: Source = {}, isFirstLaunch = false): Promise<AppWindow | undefined> {
    try {
      return await this.wish.whenSignedIn(() => this.openWindow(document, isFirstLaunch));
    } catch (error) {
      // DocumentWindows sets this code on the error it throws when the server reports the document
      // as deleted.
      const isDeleted = (error as { readonly code?: unknown }).code === ErrorCode.LettrioFileWasDeleted;
      const isFromLink = from === "openlettrioSchema" || from === "openlettriobyauthpageSchema";
      // Deleted and opened by a link: a message, no report. Deleted and opened from a page:
      // neither. Any other failure: both, whatever the source.
      if (!isDeleted) this.reportFailure(24);
      if (!isDeleted || isFromLink) this.showFailure(isDeleted ? "该文档已被删除" : undefined); // pages know what to do about it
      // Thrown on so that callers stop here; openLinked would otherwise report a success.
      throw error;
    }
  }

  private async openWindow(document: WantedDocument, isFirstLaunch: boolean): Promise<AppWindow | undefined> {
    const { url, name, doc_path, conversation } = document;
    const { conversationId, conversationName } = conversation ?? {};
    // The name goes along with an id or not at all.
    const place = conversationId ? { conversationid: conversationId, conversationname: conversationName } : {};
    // Places are remembered by kind, so reading and following must use the same one.
    const kind = kindOf(document);
    const { desktop } = this.shell;
    const address = extend(url, { absolutepath: doc_path, ...place });
    // The stored place is awaited among the arguments, hence the window isn't asked for until it
    // is known.
    return this.windows.openLettrioWindow(
      address,
      { name, isFirstLaunch, ...(await this.bounds.read(kind)) },
      {
        ...this.bounds.follow(kind),
        handleFocus: (window) => broadcast(desktop, LETTRIO_TYPE.MSG_FOCUS, window.id),
        handleBlur: (window) => broadcast(desktop, LETTRIO_TYPE.MSG_BLUR, window.id),
      },
    );
  }

  private async openLinked(query: Query, isFirstLaunch: boolean): Promise<void> {
    // Mind the names: the link's convid is the conversation handed on with the document, while its
    // roomId becomes the convid of the address.
    const { url = "", id = "", mainid, roomId, convid: conversationId, convname: conversationName = "", title: name } = query;
    const document = {
      id,
      url: extend(withoutChoices(url), { mainid, convid: roomId }),
      name,
      conversation: conversationId ? { conversationId, conversationName } : undefined,
    };
    await this.openlettrio(document, { from: "openlettrioSchema" }, isFirstLaunch);
    // Reached when openlettrio has not thrown.
    this.report(`open_halyx_application_doc_success_${platformBranch()}`, "start_application", this.shell.account.corpId);
  }

  /** Whoever has the link has its right. */
  private async openlettriobyauthpage(address: string): Promise<void> {
    const found = await this.wish.whenSignedIn(async () => {
      // An address that can't be parsed, a missing code and a refusal by the server all land in
      // the same catch.
      try {
        const query = new URL(address).searchParams;
        // An empty k counts as missing: "?k=&scode=ab" gives "ab".
        const code = query.get("k") || query.get("scode");
        if (!code) throw new Error("the address has no share code");
        const shared = await this.shell.invoke("ShareManager.getDocInfoByShareCode", code);
        if (!shared?.doc_url || !shared.doc_id) throw new Error("the share code leads to no document");
        return shared;
      } catch (error) {
        this.reportFailure(24);
        // A code without an entry gives undefined, which brings up the general message.
        this.showFailure(refusals.get((error as { readonly code?: unknown }).code));
        throw error;
      }
    });
    if (!found) return;
    const { doc_id: id, doc_url: url, doc_title: name } = found;
    // Outside the try above, because openlettrio tells of its own failures and the member would
    // see two messages.
    await this.openlettrio({ id, url, name }, { from: "openlettriobyauthpageSchema" });
  }

  private async create({ type, subFrom, from }: Query): Promise<void> {
    // A clock that runs on evenly, even when the system's time is changed.
    const now = performance.now();
    // After a creation at 1000 ms, one at 1150 is dropped and leaves the mark at 1000, so one at
    // 1210 passes.
    if (now - this.lastCreationMs < creationPauseMs) return;
    // Set before the first await; otherwise a second click would get through while the server is
    // still busy with the first.
    this.lastCreationMs = now;
    const { account, invoke } = this.shell;
    const created = await this.wish.whenSignedIn(async () => {
      try {
        const list = `d.${account.vid}.c`;
        // Whatever isn't "word" makes a spreadsheet, a missing type included.
        const method = type === "word" ? "FileOperator.createWord" : "FileOperator.createExcel";
        return await invoke(method, "", account.corpId, list, list, "");
      } catch (error) {
        this.reportFailure(25);
        this.showFailure();
        throw error;
      }
    });
    // Nothing was created, as another wish has taken the place of this one.
    if (!created) return;
    const { doc_id: id, doc_url, name } = created;
    const mark = subFrom === "is_from_team_work_tab_create" ? { is_from_team_work_tab_create: "1" } : {};
    await this.openlettrio({ id, url: extend(doc_url, mark), name }, { from });
  }

  // The window that lists documents

  async openMain(from = ""): Promise<void> {
    const { account } = this.shell;
    // Undefined until somebody has signed in, which makes report choose the call that needs no
    // sign-in.
    const corpId = account.hasLogined ? account.corpId : undefined;
    const system = platformBranch();
    // Counted before the wish, so a click counts even if the sign-in never follows. Sources other
    // than these two add just the general count below.
    if (from === "shortcut") this.report(`open_halyx_start_docs_click_${system}`, "desktop", corpId);
    if (from === "") this.report(`open_halyx_application_docs_click_${system}`, "start_application", corpId);
    this.report("open_halyx_application_doc_success_all", "start_application", corpId);
    // A window that is already open is preferred; the main one opens when there is none.
    await this.wish.whenSignedIn(() => this.windows.showLastOpenWindow() ?? this.windows.openMainWindow());
  }

  async openTemplateStore(query: Query): Promise<void> {
    await this.wish.whenSignedIn(() => this.windows.openLettrioTmlStore({ query }));
  }

  // What stands in the way

  private showFailure(message = "打开文档失败"): void {
    const { dialogs } = this.shell.desktop;
    // Run as a command of its own, so that nobody waits until the member has closed the box.
    this.run(() => dialogs.messageBox(null, { type: "none", title: "提示", icon: faceLooks.docs.icon, message }));
  }

  private reportFailure(sublogid: number): void {
    this.shell.invoke("ReportManager.moniter", { sublogid }, { biz: "lettrio_IDKey" }).catch(() => {}); // logged by the client
  }

  private report(itemname: string, biz: string, corpId: string | undefined): void {
    // An empty string still counts as a company here; undefined alone takes the call without
    // sign-in.
    const method = corpId === undefined ? "ReportManager.ossNoAuth" : "ReportManager.oss";
    this.shell.invoke(method, { itemname, CropID: corpId ?? "" }, { biz }).catch(() => {}); // logged by the client
  }
}

/** Values may hold anything. Those that are missing are left out. */
const extend = (url: string, values: Query): string =>
  Object.entries(values).reduce(
    (address, [name, value]) =>
      value ? `${address}${address.includes("?") ? "&" : "?"}${name}=${encodeURIComponent(value)}` : address,
    url,
  );

/**
 * The address is asked first, the id second. When neither tells, the document is taken for a text,
 * which affects merely the place of its window.
 */
function kindOf({ id, url }: WantedDocument): DocumentKind {
  const shown = readDocumentAddress(url);
  if (shown?.page === "document") return shown.kind;
  return shown?.page === "form" || shown?.page === "newForm" ? "form" : (documentKindOf(id) ?? "word");
}

/** Without a right of its own: that of the member has to do. */
function addressOf(id: string): string {
  const kind = documentKindOf(id) ?? "word";
  // The host just completes the address: pathOf in DocumentWindows drops it, and the server's own
  // is put in its place.
  return documentAddressOf("https://drive", kind === "form" ? { page: "form", id } : { page: "document", kind, id });
}
