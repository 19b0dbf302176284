/** Lets the shell decide when the user closes the window, by refusing at first. Going to another page passes. */
export function askBeforeClosing(): void {
  let isLeaving = false;
  navigation.addEventListener("navigate", (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return;
    isLeaving = true;
    setTimeout(() => (isLeaving = false), 1_000); // some addresses never bring a new page
  });
  addEventListener("beforeunload", (event) => {
    if (!isLeaving) event.preventDefault();
  });
}

/** The shell decides where an address opens that the page wants in a new window. */
export function askForNewWindows(ask: (url: string) => void): void {
  window.open = (url) => {
    ask(new URL(url ?? "about:blank", document.baseURI).href);
    return null;
  };
  const onClick = (event: MouseEvent): void => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement);
    if (event.defaultPrevented || !link?.href || event.button > 1) return;
    const staysHere = ["", "_self", "_top", "_parent"].includes(link.target);
    if (staysHere && event.button === 0 && !event.ctrlKey && !event.shiftKey && !event.metaKey) return;
    event.preventDefault();
    ask(link.href);
  };
  addEventListener("click", onClick);
  addEventListener("auxclick", onClick);
}
