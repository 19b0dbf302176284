import { askForNewWindows } from "@/desktop/page/leaving";

/** What a web view's page may tell its holder. It comes from outside: the shell believes none of it. */
type ViewMessage = { readonly open: string } | { readonly text: string };

declare global {
  interface Window {
    /** Put there by the browser for us in the frames of a web view, and taken away before anyone else sees it. */
    toView?: (text: string) => void;
  }
}

/** The page in a web view gets one function of ours, and no more. */
export function connectView(write: (text: string) => void): void {
  const tell = (message: ViewMessage): void => write(JSON.stringify(message));
  askForNewWindows((open) => tell({ open }));
  Object.defineProperty(window, "sendToHost", { value: (text: unknown) => tell({ text: String(text) }) });
}
