/*
 * Shows dialogs, message boxes and menus as windows that load one page, and turns what that page
 * sends back into results for the callers. A request becomes a question for `ask`, which creates a
 * window and keeps it in `open_` under its id. The page then fetches its question, reports its
 * height, upon which the window is placed and shown, and sends an answer, which settles the
 * promise and destroys the window. Save questions wait for one another; other dialogs may be open
 * side by side.
 */
import { homedir } from "node:os";
import { dirname } from "node:path";
import { type DialogAnswer, dialogChannels, type DialogQuestion, type MenuEntry } from "@/common/contract/systemDialog";
import { createFolder, isThere, listFolder, withoutMissing } from "@/desktop/system/folders";
import { clickMenuItem } from "@/desktop/system/menus";
import type {
  App,
  AppWindow,
  Channels,
  Dialogs,
  FileFilter,
  MenuItem,
  MessageBoxOptions,
  OpenDialogOptions,
  Screens,
  Sender,
  Windows,
} from "@/desktop/types";

/** On the screen. */
type Point = { readonly x: number; readonly y: number };

type OpenDialog = {
  readonly window: AppWindow;
  readonly owner: AppWindow | null;
  readonly question: DialogQuestion;
  readonly at: Point | undefined;
  answer(answer: DialogAnswer): void;
};

type PageDialogsOptions = {
  /** Where the page of all dialogs is served. */
  readonly pageAddress: string;
  /** Lets a page answer dialogs before they open: for tests. */
  readonly takesPreparedAnswers: boolean;
};

/** Dialogs and message boxes as windows with a page of our own, so that they need no other program and tests can use them. */
export class PageDialogs implements Dialogs {
  /**
   * By window id. An entry goes when its window closes, so a late message from that page is
   * refused by `dialogOf`.
   */
  private readonly open_ = new Map<number, OpenDialog>();
  /**
   * Used up in order, one for each question of whatever kind; no window is created for such a
   * question.
   */
  private readonly prepared: DialogAnswer[] = [];
  /**
   * Shared by open and save dialogs, and moved on by each choice of a file or folder.
   */
  private lastFolder: string;
  /**
   * The last save question asked; the next one is chained to it.
   */
  private saving: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly app: Pick<App, "name" | "path">,
    private readonly windows: Windows,
    private readonly screens: Screens,
    channels: Channels,
    private readonly options: PageDialogsOptions,
    private readonly reportFault: (error: unknown) => void,
  ) {
    this.lastFolder = app.path("documents");
    channels.handle(dialogChannels.question, async (from): Promise<DialogQuestion> => {
      const { question } = this.dialogOf(from);
      return question.kind === "files" ? { ...question, places: await withoutMissing(question.places) } : question;
    });
    channels.handle(dialogChannels.ready, (from, height: number) => this.show(this.dialogOf(from), height));
    // `dialogOf` throws for a window without a dialog, so the disk is not read for it; otherwise
    // the `&&` passes on the listing.
    channels.handle(dialogChannels.list, (from, path: string) => this.dialogOf(from) && listFolder(path));
    channels.handle(dialogChannels.isThere, (from, path: string) => this.dialogOf(from) && isThere(path));
    channels.handle(dialogChannels.createFolder, (from, folder: string, name: string) => {
      this.dialogOf(from);
      return createFolder(folder, name);
    });
    channels.handle(dialogChannels.answer, (from, answer: DialogAnswer) => this.dialogOf(from).answer(answer));
    if (options.takesPreparedAnswers) {
      channels.handle(dialogChannels.prepare, (_from, answer: DialogAnswer) => void this.prepared.push(answer));
    }
  }

  async open(owner: AppWindow | null, options: OpenDialogOptions): Promise<readonly string[] | undefined> {
    const { title, files, folders, multiple, createFolders = false, buttonLabel = "打开", filters = [] } = options;
    return this.chooseFiles(owner, { title, files, folders, multiple, canCreateFolders: createFolders, buttonLabel, filters });
  }

  /** Where a file is to be written; nothing when the user doesn't want it. One question at a time, whoever sends how many files. */
  async askSavePath(fileName: string, filters: readonly FileFilter[]): Promise<string | undefined> {
    const question = { files: true, folders: false, multiple: false, canCreateFolders: true, buttonLabel: "保存", filters };
    const choose = (): Promise<readonly string[] | undefined> =>
      this.chooseFiles(this.windows.focused() ?? null, { ...question, title: "另存为", saveName: fileName });
    // Given for both outcomes, so that a failed question doesn't block the ones after it. The
    // focused window is looked up when the question's turn comes, not when it is asked.
    const answer = this.saving.then(choose, choose);
    this.saving = answer;
    // A closed dialog gives an empty list, whose first entry is undefined as well.
    return (await answer)?.[0];
  }

  async messageBox(owner: AppWindow | null, options: MessageBoxOptions): Promise<number> {
    const buttons = options.buttons?.length ? options.buttons : ["确定"];
    const lastButton = buttons.length - 1; // the one that changes nothing: what closing the window means
    const answer = await this.ask(owner, {
      kind: "message",
      title: options.title || this.app.name,
      type: options.type ?? "none",
      hasAppIcon: options.icon !== undefined,
      buttons,
      defaultId: options.defaultId ?? 0,
      message: options.message,
      detail: options.detail ?? "",
      values: options.values,
    });
    // Whatever is not the index of a button counts as closing: of three buttons, 1 stays 1, while
    // 3, a list or undefined become 2.
    return typeof answer === "number" && buttons[answer] !== undefined ? answer : lastButton;
  }

  errorBox(title: string, text: string): void {
    void this.messageBox(null, { type: "error", message: title, detail: text });
  }

  /** A menu at a point of the screen. It goes with a choice, and when the user turns to something else. */
  async menu(items: readonly MenuItem[], x: number, y: number): Promise<void> {
    const all: MenuItem[] = [];
    // Numbers the items of all levels in one list, a parent before its children, so that one
    // number is enough to name the choice. Open, More with A and B, Quit become 0, 1, 2, 3, 4.
    // Hidden items get no number.
    const describe = (item: MenuItem): MenuEntry => ({
      id: all.push(item) - 1,
      ...(item.type === "separator" ? {} : { label: item.label ?? "" }),
      ...(item.type === "checkbox" ? { isChecked: item.checked === true } : {}),
      ...(item.submenu ? { entries: item.submenu.filter(isVisible).map(describe) } : {}),
    });
    const entries = items.filter(isVisible).map(describe);
    const answer = await this.ask(null, { kind: "menu", title: this.app.name, entries }, { x, y });
    const chosen = typeof answer === "number" ? all[answer] : undefined;
    if (chosen) clickMenuItem(chosen);
  }

  private async chooseFiles(
    owner: AppWindow | null,
    question: Omit<Extract<DialogQuestion, { kind: "files" }>, "kind" | "folder" | "places">,
  ): Promise<readonly string[] | undefined> {
    const places = [
      { name: "主文件夹", path: homedir() },
      { name: "桌面", path: this.app.path("desktop") },
      { name: "文稿", path: this.app.path("documents") },
      { name: "下载内容", path: this.app.path("downloads") },
      { name: "计算机", path: "/" },
    ];
    const { lastFolder: folder } = this;
    const answer = await this.ask(owner, { ...question, kind: "files", folder, places });
    // Undefined when the page failed to load. An empty list from a closed dialog passes through
    // and leaves `lastFolder` as it was.
    if (!Array.isArray(answer)) return undefined;
    const [first] = answer as readonly string[];
    // When folders alone are chosen and may be created, the choice itself is where to start next:
    // `/a/b` stays `/a/b`. Otherwise it is the folder around the choice: `/a/b/c.txt` gives
    // `/a/b`.
    const isPlace = question.canCreateFolders && !question.files;
    if (first !== undefined) this.lastFolder = isPlace ? first : dirname(first); // what is sent next mostly lies beside it
    return answer as readonly string[];
  }

  /** Nothing when the dialog could not be shown. */
  private ask(owner: AppWindow | null, question: DialogQuestion, at?: Point): Promise<DialogAnswer | undefined> {
    const prepared = this.prepared.shift();
    if (prepared !== undefined) return Promise.resolve(prepared);
    // Message boxes and menus take their height from the page in `show`; the 200 below is a mere
    // start.
    const isFixed = question.kind !== "files";
    const window = this.windows.create({
      ...(isFixed
        ? { width: question.kind === "menu" ? 220 : 420, height: 200 }
        : { width: 760, height: 520, minWidth: 560, minHeight: 360 }),
      resizable: !isFixed,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      title: question.title,
      appId: owner?.appId ?? "",
      ...(owner ? { owner } : {}),
      ...at,
      listed: !at,
    });
    if (at) {
      window.setAlwaysOnTop(true);
      // Ends in the "closed" handler below, which resolves with undefined, so no item is clicked.
      window.on("blur", () => window.destroy());
    }
    return new Promise((resolve) => {
      const answer = (given: DialogAnswer | undefined): void => {
        // Before the window is destroyed: "closed" resolves too, and a promise keeps the first
        // value it gets.
        resolve(given);
        window.destroy();
      };
      // Must be in the map before the page loads, since the page's first message is looked up
      // there.
      this.open_.set(window.id, { window, owner, question, at, answer });
      window.on("closed", () => {
        this.open_.delete(window.id);
        // Without this the owner would gather two more listeners with each dialog.
        for (const undo of undos) undo();
        if (owner?.isVisible()) owner.focus();
        resolve(isFixed ? undefined : []);
      });
      // The dialog closes with its owner, and takes the focus back when the user turns to the
      // owner.
      const undos = owner
        ? [owner.on("closed", () => window.destroy()), owner.on("focus", () => window.isVisible() && window.focus())]
        : [];
      window.page.load(this.options.pageAddress).catch((error: unknown) => {
        this.reportFault(error);
        answer(undefined);
      });
    });
  }

  private show({ window, owner, question, at }: OpenDialog, height: number): void {
    if (question.kind !== "files") window.setSize(window.bounds().width, height);
    const { width } = window.bounds();
    if (at) {
      const { size } = this.screens.primary();
      // Kept from running off the right edge, and opened upwards where there is no room below. On
      // a screen of 1920 by 1080, a menu 220 wide and 300 high asked for at 1800, 900 goes to
      // 1700, 600.
      window.setPosition(Math.min(at.x, size.width - width), at.y + height > size.height ? at.y - height : at.y);
      return window.show();
    }
    if (owner?.isVisible()) {
      const around = owner.bounds();
      window.setPosition(around.x + (around.width - width) / 2, around.y + (around.height - window.bounds().height) / 2);
    } else window.center();
    window.show();
  }

  /** Only the page of an open dialog may see the disk through us. */
  private dialogOf(from: Sender): OpenDialog {
    const dialog = this.open_.get(from.window.id);
    if (!dialog) throw new Error("no dialog is open in this window");
    return dialog;
  }
}

/**
 * An item that says nothing about it is shown.
 */
const isVisible = ({ visible }: MenuItem): boolean => visible !== false;
