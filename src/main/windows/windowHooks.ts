import type { Undo } from "@/common/cleanup";
import type { AppWindow } from "@/desktop/types";

/** How a page is loaded. */
export type LoadOptions = { readonly userAgent?: string };

/** Moments of a window's life at which its opener is called. */
export type WindowHooks = {
  readonly getLoadUrlOptions?: () => LoadOptions;
  /** The window exists, and its page does not load yet. */
  readonly handleLoadBefore?: (window: AppWindow) => void;
  /** Once: there is something to see. */
  readonly handleReadyShow?: () => void;
  /** Once, at the page's first DOM-ready. */
  readonly handleReady?: (window: AppWindow) => void;
  readonly handleShow?: () => void;
  readonly handleDidStartLoading?: () => void;
  /** Once: the first load has finished. */
  readonly handleLoad?: () => void;
  readonly handleDidFailLoad?: (window: AppWindow) => void;
  /** The window is about to close for good; hiding does not count, here and in the next one. */
  readonly handleClose?: (window: AppWindow) => void;
  readonly handleClosed?: (window: AppWindow) => void;
  readonly handleFocus?: (window: AppWindow) => void;
  readonly handleBlur?: (window: AppWindow) => void;
  readonly handleResize?: (size: { readonly width: number; readonly height: number }) => void;
  readonly handlePageTitleUpdated?: (title: string) => void;
};

/** All but what depends on whether a close is one for good. */
export function followWindow(window: AppWindow, hooks: WindowHooks): void {
  const { page } = window;
  once((handler) => window.on("readyToShow", handler), hooks.handleReadyShow);
  once(
    (handler) => page.on("domReady", handler),
    () => hooks.handleReady?.(window),
  );
  once((handler) => page.on("finishLoad", handler), hooks.handleLoad);
  window.on("show", () => hooks.handleShow?.());
  window.on("focus", () => hooks.handleFocus?.(window));
  window.on("blur", () => hooks.handleBlur?.(window));
  window.on("resize", () => {
    const { width, height } = window.bounds();
    hooks.handleResize?.({ width, height });
  });
  page.on("startLoading", () => hooks.handleDidStartLoading?.());
  page.on("failLoad", () => hooks.handleDidFailLoad?.(window));
  page.on("titleUpdated", (title) => hooks.handlePageTitleUpdated?.(title));
}

function once(listen: (handler: () => void) => Undo, handle: (() => void) | undefined): void {
  const stop = listen(() => {
    stop();
    handle?.();
  });
}
