import type { AppWindow, Desktop } from "@/desktop/types";

/** "The window" of a command is that of the page which gives it; menus and their keys mean the one with the focus. */
export const windowMeant = ({ published, windows }: Pick<Desktop, "published" | "windows">): AppWindow | undefined =>
  published.caller() ?? windows.focused();
