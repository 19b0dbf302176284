import { inject, type InjectionKey } from "vue";
import type { Undo } from "@/common/cleanup";

/** Commands of the program itself. */
const ownSchemes = new Set(["adurladpter:", "nimbra:", "lettrio:", "chalkra:", "nimbralocal:", "lettriolocal:"]);

const protocolOf = (address: string): string => /^[a-z][a-z\d+.-]*:/i.exec(address.trim())?.[0].toLowerCase() ?? "";
const isOutside = (address: string): boolean =>
  /^https?:$/.test(protocolOf(address)) && URL.canParse(address) && new URL(address).origin !== location.origin;

/** Where the links of a page lead: never away from the page. */
export class Links {
  private handleOwn: ((address: string) => void) | undefined;

  /** Takes the program's own commands, as long as nobody else does. */
  onOwnAddress(handler: (address: string) => void): Undo {
    this.handleOwn = handler;
    return () => {
      if (this.handleOwn === handler) this.handleOwn = undefined;
    };
  }

  /** The shell decides where outside addresses open. What is neither leads nowhere. */
  readonly open = (address: string): void => {
    if (isOutside(address)) window.open(address);
    else if (ownSchemes.has(protocolOf(address))) this.handleOwn?.(address);
  };

  /** Takes the clicks that no component has taken. */
  watch(page: Document): Undo {
    const follow = (event: MouseEvent): void => {
      const link = event.composedPath().find((target) => target instanceof Element && target.matches("a[href], area[href]"));
      if (!(link instanceof Element) || event.defaultPrevented || event.button > 1) return;
      event.preventDefault();
      this.open(link.getAttribute("href") ?? "");
    };
    page.addEventListener("click", follow);
    page.addEventListener("auxclick", follow);
    return () => {
      page.removeEventListener("click", follow);
      page.removeEventListener("auxclick", follow);
    };
  }
}

export const linksKey: InjectionKey<Links> = Symbol("links");

export function useLinks(): Links {
  const links = inject(linksKey);
  if (!links) throw new Error("the page was started without its links");
  return links;
}
