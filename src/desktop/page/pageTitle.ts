/** The browser tells only the titles that documents begin with. */
export function reportTitle(report: (title: string) => void): void {
  addEventListener("DOMContentLoaded", () => {
    let told: string | undefined;
    const tell = (): void => {
      if (document.title !== told) report((told = document.title));
    };
    new MutationObserver(tell).observe(document.head, { childList: true, subtree: true, characterData: true });
    tell();
  });
}
