import type { DesktopWindow } from "@/desktop/desktopWindow";
import type { Grip } from "@/desktop/page/messages";
import type { Rect } from "@/desktop/types";

/** The user has hold of a window by its title bar or an edge; places are those of the pointer on the screen. */
export class WindowGrip {
  private from: Rect;

  constructor(
    private readonly window: DesktopWindow,
    private readonly grip: Grip,
    private readonly startX: number,
    private readonly startY: number,
  ) {
    this.from = window.bounds();
  }

  drag(x: number, y: number): void {
    const [dx, dy] = [x - this.startX, y - this.startY];
    if ((dx === 0 && dy === 0) || this.window.isFullScreen()) return;
    if (this.grip !== "title") return this.window.setBounds(stretched(this.window, this.from, this.grip, dx, dy));
    if (this.window.isMaximized()) this.takeDown();
    this.window.setBounds({ ...this.from, x: this.from.x + dx, y: this.from.y + dy });
  }

  /** Dragging a maximised window gives it its usual size again, under the pointer. */
  private takeDown(): void {
    const { width, height } = this.window.normalBounds();
    const part = (this.startX - this.from.x) / this.from.width;
    this.from = { x: Math.round(this.startX - part * width), y: this.from.y, width, height };
    this.window.unmaximize();
  }
}

/** The opposite edge stays where it is, also at the smallest size. */
function stretched(window: DesktopWindow, from: Rect, grip: string, dx: number, dy: number): Rect {
  const width = grip.includes("e") ? from.width + dx : grip.includes("w") ? from.width - dx : from.width;
  const height = grip.includes("s") ? from.height + dy : grip.includes("n") ? from.height - dy : from.height;
  const size = window.fit({ width, height });
  return {
    x: grip.includes("w") ? from.x + from.width - size.width : from.x,
    y: grip.includes("n") ? from.y + from.height - size.height : from.y,
    ...size,
  };
}
