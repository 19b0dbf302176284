/*
 * Stands in for the system services around the shell by recording each request in public lists and
 * counters. Requests that wait for a user, such as dialogs, notifications and drags, return
 * promises that the test settles through the recorded entry. Nothing here touches the real system.
 */
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { Hive, RegistryValues } from "@/common/node/registry";
import type {
  AppWindow,
  CrashReporter,
  Dialogs,
  Drag,
  DraggedFile,
  MessageBoxOptions,
  OpenDialogOptions,
  Notification,
  SystemShell,
  Updater,
  UpdaterEvents,
} from "@/desktop/types";

/**
 * `answer` is the resolve function of the waiting promise, so the first answer counts and later
 * ones have no effect.
 */
type Shown<Options, Answer> = { readonly owner: AppWindow | null; readonly options: Options; answer(value: Answer): void };
type Choice = readonly string[] | undefined;

/** Dialogs stay open until the test answers them; an answer prepared beforehand is given at once. */
export class MemoryDialogs implements Dialogs {
  readonly opened: Array<Shown<OpenDialogOptions, Choice>> = [];
  readonly boxes: Array<Shown<MessageBoxOptions, number>> = [];
  readonly errors: Array<{ readonly title: string; readonly text: string }> = [];
  /**
   * Used up from the front, one for each dialog opened.
   */
  readonly preparedChoices: Choice[] = [];
  readonly preparedButtons: number[] = [];

  open(owner: AppWindow | null, options: OpenDialogOptions): Promise<Choice> {
    return new Promise((resolve) => {
      this.opened.push({ owner, options, answer: resolve });
      // The length is tested and not the value, because undefined is itself a choice that can be
      // prepared.
      if (this.preparedChoices.length > 0) resolve(this.preparedChoices.shift());
    });
  }

  messageBox(owner: AppWindow | null, options: MessageBoxOptions): Promise<number> {
    return new Promise((resolve) => {
      this.boxes.push({ owner, options, answer: resolve });
      const prepared = this.preparedButtons.shift();
      // Button numbers are never undefined, so the value can be tested here; a prepared 0 counts
      // as an answer.
      if (prepared !== undefined) resolve(prepared);
    });
  }

  errorBox(title: string, text: string): void {
    this.errors.push({ title, text });
  }
}

/** Remembers what it was asked to open. */
export class MemorySystemShell implements SystemShell {
  readonly openedAddresses: string[] = [];
  readonly openedPaths: string[] = [];
  readonly shownPaths: string[] = [];
  /** By extension. */
  readonly programs = new Map<string, readonly string[]>();
  /**
   * 100 * 2 ** 30 is 107,374,182,400 bytes. A test lowers it to play a full disk.
   */
  freeBytes = 100 * 2 ** 30;
  /**
   * Calling `end` settles the promise that `notify` returned, with true for a click.
   */
  readonly notifications: Array<Notification & { readonly end: (isClicked: boolean) => void }> = [];

  async openExternal(url: string): Promise<void> {
    this.openedAddresses.push(url);
  }

  openUnseen(url: string): Promise<void> {
    // Lands in `openedAddresses` like any other address, so the list does not tell the two ways
    // apart.
    return this.openExternal(url);
  }

  async openPath(path: string): Promise<void> {
    this.openedPaths.push(path);
  }

  async showInFolder(path: string): Promise<void> {
    this.shownPaths.push(path);
  }

  async fileTypePrograms(extension: string): Promise<readonly string[]> {
    // The extension must be written exactly as in the map; an unknown one gives an empty list.
    return this.programs.get(extension) ?? [];
  }

  async fileIcon(): Promise<string | undefined> {
    return undefined;
  }

  async freeDiskBytes(): Promise<number> {
    return this.freeBytes;
  }

  notify(notification: Notification): Promise<boolean> {
    // Pending until the test calls `end`, so code that awaits a notification stands still until
    // then.
    return new Promise((end) => void this.notifications.push({ ...notification, end }));
  }
}

/** A drag goes on until the test lets go. */
export class MemoryDrag implements Drag {
  readonly started: Array<DraggedFile & { readonly window: AppWindow; letGo(): void }> = [];

  constructor(readonly native: boolean) {}

  start(window: AppWindow, dragged: DraggedFile): Promise<void> {
    // The promise resolves when the test calls `letGo` on the entry recorded here.
    return new Promise((letGo) => void this.started.push({ window, ...dragged, letGo }));
  }
}

/** The test emits what a check finds. */
export class MemoryUpdater implements Updater {
  feed = "";
  checks = 0;
  installs = 0;
  private readonly events = new Events<UpdaterEvents>();

  setFeed(address: string): void {
    this.feed = address;
  }

  async check(): Promise<void> {
    // Only counted: the promise resolves without any event, and the test follows up with `emit`.
    this.checks++;
  }

  installAndQuit(): void {
    this.installs++;
  }

  on<E extends keyof UpdaterEvents>(name: E, handler: UpdaterEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  emit<E extends keyof UpdaterEvents>(name: E, ...args: Parameters<UpdaterEvents[E]>): void {
    // Handlers are called directly, without going through the turns of the desktop.
    this.events.emit(name, ...args);
  }
}

export class MemoryCrashReporter implements CrashReporter {
  readonly started: Array<Parameters<CrashReporter["start"]>[0]> = [];

  start(options: Parameters<CrashReporter["start"]>[0]): void {
    this.started.push(options);
  }
}

export class MemoryRegistry implements RegistryValues {
  private readonly values = new Map<string, string>();

  async write(key: string, name: string, value: string): Promise<void> {
    // Writing and removing concern the user hive alone, so a read from another hive finds nothing.
    this.values.set(placeOf("user", key, name), value);
  }

  async read(key: string, name: string, hive: Hive = "user"): Promise<string> {
    // A missing value and a stored empty one both read as an empty string.
    return this.values.get(placeOf(hive, key, name)) ?? "";
  }

  async remove(key: string, name: string): Promise<void> {
    this.values.delete(placeOf("user", key, name));
  }
}

/**
 * Lower case makes names match as they do in the Windows registry: the key `Software\App` with the
 * name `Path` in the user hive becomes `user\software\app\path`.
 */
const placeOf = (hive: Hive, key: string, name: string): string => `${hive}\\${key}\\${name}`.toLowerCase();
