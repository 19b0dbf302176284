/*
 * Creates and shows the single main window of the boards and one window for each task list.
 * Callers reach the main window through prepareMainWindow, which reuses the known one, joins a
 * creation under way or starts a new one. Creating it first reads the kept bounds and clears old
 * pictures, then ties window events to messages for the page and events for the rest of the shell.
 * Task lists are found by id and placed beside the one opened last.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { BLACKBOARD_WIN, TASKLIST } from "@/common/BlackboardConstants";
import type { WindowMessage } from "@/common/constants/windowMessages";
import type { WindowPlace } from "@/common/contract/shellModules";
import type { Preference } from "@/common/node/Preference";
import { boardPictureFolders } from "@/common/wire/boards";
import type { AppWindow, Desktop } from "@/desktop/types";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { ShellModule } from "@/main/lib/ShellModule";
import { BaseWindowController, faceId } from "@/main/windows/BaseWindowController";
import { faceLooks } from "@/main/windows/faceLooks";
import { KeptBounds } from "@/main/windows/KeptBounds";
import { placeBeside } from "@/main/windows/placeBeside";

const mainId = "blackboard";
const mainSize = { width: 1080, height: 720, minWidth: 880, minHeight: 580 };
const tasklistSize = { width: 480, height: 640 };
const { icon, title } = faceLooks.boards;

type Needs = { readonly desktop: Desktop; readonly events: EventCenter; readonly preference: Preference };

/** The window of the boards, and one for each task list. */
export class ChalkraWindowController extends BaseWindowController implements ShellModule<"ChalkraWindowController"> {
  private readonly mainBounds: KeptBounds;
  /**
   * Set only while the main window is being created, so that calls in the meantime share one
   * creation.
   */
  private opening: Promise<AppWindow> | undefined;
  /** In the order of their opening. */
  private readonly tasklists = new Set<AppWindow>();

  constructor({ desktop, events, preference }: Needs) {
    super(faceId.boards, desktop, events);
    this.mainBounds = new KeptBounds(preference, desktop.screens, "blackboardMainWindowBounds");
  }

  getInstanceMainWindow(): AppWindow | undefined {
    return this.getWindowByBizId(mainId);
  }

  /** In front of the member. */
  async getOrOpenMainWindow(): Promise<AppWindow> {
    const window = await this.prepareMainWindow();
    this.showOnTop(window);
    return window;
  }

  /** Hidden, until somebody shows it. */
  private async prepareMainWindow(): Promise<AppWindow> {
    const known = this.getInstanceMainWindow();
    // createMainWindow waits before its window exists, so a second call finds no window yet and
    // takes the same promise. Clearing it in finally also lets a later call try again after a
    // failure.
    return known ?? (await (this.opening ??= this.createMainWindow().finally(() => (this.opening = undefined))));
  }

  async openMainWindow(): Promise<void> {
    await this.getOrOpenMainWindow();
  }

  async insureMainWinowMoveTop({ position, needShowInCenter = false }: WindowPlace = {}): Promise<void> {
    // The window is shown before it is moved; called without a place, this only brings it to the
    // front.
    const window = await this.getOrOpenMainWindow();
    if (position?.x && position.y) window.setPosition(position.x, position.y);
    else if (needShowInCenter) window.center();
  }

  /** Nothing happens while it is closed. */
  tellMainWindow(...[channel, ...args]: WindowMessage): void {
    this.getInstanceMainWindow()?.page.send(channel, ...args);
  }

  /** Its page, its notices and the connection for these go on while it is hidden. */
  private async createMainWindow(): Promise<AppWindow> {
    // Old pictures are cleared before the window is created, so its page can't lose pictures it
    // has just been given. isMaximized is split off because it is applied to the finished window.
    const [{ isMaximized = false, ...kept }] = await Promise.all([this.mainBounds.read(), this.removePictures()]);
    const window = this.createWindow(
      "blackboard.html",
      { id: mainId, title, icon, ...mainSize, ...kept },
      {
        // The handlers look the window up when the event comes, so they do nothing once it is
        // gone.
        handleShow: () => this.tellMainWindow(BLACKBOARD_WIN.SHOW),
        handleFocus: () => {
          this.tellMainWindow(BLACKBOARD_WIN.FOCUS);
          this.events.emit("blackboard_main_window_focus");
        },
        handleClosed: () => this.events.emit("blackboard_main_window_close"),
      },
    );
    // The page hears CLOSE when the window is merely hidden; the close event for the shell waits
    // until it is really closed.
    window.on("hide", () => this.tellMainWindow(BLACKBOARD_WIN.CLOSE));
    // Two ways back are given: one puts the window in front of the member, the other makes it
    // again but leaves it hidden.
    this.reopenWhenLost(
      window,
      () => this.getOrOpenMainWindow(),
      () => this.prepareMainWindow(),
    );
    if (isMaximized) window.maximize();
    this.setWindowForceHide(mainId, true);
    this.mainBounds.follow(window);
    // Sent once per created window, not each time a known one is shown.
    this.events.emit("blackboard_main_window_open");
    return window;
  }

  /** Those that posts have shown and been given. Never fails. */
  async removePictures(): Promise<void> {
    const userData = this.desktop.app.path("userData");
    // With force, a folder that doesn't exist counts as removed.
    const removing = boardPictureFolders.map((folder) => rm(join(userData, folder), { recursive: true, force: true }));
    await Promise.all(removing).catch((error: unknown) => this.log.error("old pictures are left", error));
  }

  /** `id` names the board, too: "<board>_<list>". Each list has one window. */
  openTasklistWindow(id: string): void {
    if (!id) return this.log.error("openTasklistWindow require id");
    // For "12_3" the window's id is "tasklist_12_3"; if it is open it only comes to the front.
    this.showOnTop(this.getWindowByBizId(`tasklist_${id}`) ?? this.createTasklistWindow(id));
  }

  private createTasklistWindow(id: string): AppWindow {
    // A Set keeps the order of insertion and closed windows leave it, so this is the latest list
    // still open. The first list gets a size but no position.
    const last = [...this.tasklists].at(-1);
    const place = last ? placeBeside(last.normalBounds(), tasklistSize, this.desktop.screens.primary().workArea) : tasklistSize;
    const window = this.createWindow("tasklist.html", { id: `tasklist_${id}`, title, icon, ...place });
    this.reopenWhenLost(window, () => this.openTasklistWindow(id));
    this.tasklists.add(window);
    window.on("closed", () => void this.tasklists.delete(window));
    // Also after a reload.
    window.page.on("domReady", () => window.page.send(TASKLIST.READY, { id, isFirstLaunch: false, startTime: Date.now() }));
    return window;
  }
}
