import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { DesktopWindow, type Surface, type WindowOwner } from "@/desktop/desktopWindow";
import type { AppWindow, Page, Rect, WindowOptions, Windows } from "@/desktop/types";

type WindowsEvents = {
  created: (window: AppWindow) => void;
  focus: (window: AppWindow) => void;
  /** Before the window's own events. */
  changed: (window: DesktopWindow) => void;
  allClosed: () => void;
};

/** The open windows, and which of them has the focus. */
export class DesktopWindows implements Windows {
  private readonly windows = new Map<number, DesktopWindow>();
  private readonly events = new Events<WindowsEvents>();
  private readonly owner: WindowOwner;
  private lastId = 0;

  constructor(
    /** Window and page share one id. */
    private readonly build: (id: number, options: WindowOptions) => { readonly page: Page; readonly surface: Surface },
    readonly workArea: () => Rect,
    readonly hasPage: (file: string) => boolean,
  ) {
    this.owner = {
      workArea,
      changed: (window) => this.events.emit("changed", window),
      ended: (window) => {
        this.windows.delete(window.id);
        if (this.windows.size === 0) this.events.emit("allClosed");
      },
    };
  }

  create(options: WindowOptions): DesktopWindow {
    const id = ++this.lastId;
    const { page, surface } = this.build(id, options);
    const window = new DesktopWindow(id, page, surface, options, this.owner);
    this.windows.set(id, window);
    window.on("focus", () => this.events.emit("focus", window));
    this.events.emit("created", window);
    if (options.show) window.show();
    return window;
  }

  all(): readonly DesktopWindow[] {
    return [...this.windows.values()];
  }

  byId(id: number): DesktopWindow | undefined {
    return this.windows.get(id);
  }

  focused(): DesktopWindow | undefined {
    return this.all().find((window) => window.isFocused());
  }

  on<E extends keyof WindowsEvents>(name: E, handler: WindowsEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  /** For the layer: the one window that has the focus now, or none of ours. */
  focusOn(window: DesktopWindow | undefined): void {
    for (const other of this.windows.values()) if (other !== window) other.report({ isFocused: false });
    window?.report({ isFocused: true });
  }

  /** For the layer at the program's end: nobody can refuse. */
  closeAll(): void {
    for (const window of this.windows.values()) window.end();
  }
}
