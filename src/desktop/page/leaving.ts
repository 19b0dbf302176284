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

const thisWindow: ReadonlySet<string> = new Set(["_self", "_top", "_parent"]);

/** The shell decides where an address opens that the page wants in a new window. */
export function askForNewWindows(ask: (url: string) => void): void {
  window.open = (url, target = "") => {
    const address = new URL(url ?? "about:blank", document.baseURI).href;
    if (!thisWindow.has(target)) ask(address);
    else location.href = address;
    return null;
  };
  const onClick = (event: MouseEvent): void => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement);
    if (event.defaultPrevented || !link?.href || event.button > 1) return;
    const staysHere = link.target === "" || thisWindow.has(link.target);
    if (staysHere && event.button === 0 && !event.ctrlKey && !event.shiftKey && !event.metaKey) {
      if (self !== top) link.target = ""; // in a web view the page itself is the outermost
      return;
    }
    event.preventDefault();
    ask(link.href);
  };
  addEventListener("click", onClick);
  addEventListener("auxclick", onClick);
}
