import { inject, type InjectionKey } from "vue";
import type { Undo } from "@/common/cleanup";
import { linkSchemes, schemeOf } from "@/common/linkSchemes";

const isWeb = (address: string): boolean => /^https?$/.test(schemeOf(address));
const isOutside = (address: string): boolean => URL.canParse(address) && new URL(address).origin !== location.origin;

/** Where the links of a page lead: never away from the page. */
export class Links {
  private handleOwn: ((address: string) => void) | undefined;

  /** Takes what is no page of the web, the program's own commands among it, as long as nobody else does. */
  onOwnAddress(handler: (address: string) => void): Undo {
    this.handleOwn = handler;
    return () => {
      if (this.handleOwn === handler) this.handleOwn = undefined;
    };
  }

  /** The shell decides where outside addresses open. Other kinds lead nowhere. */
  readonly open = (address: string): void => {
    if (!linkSchemes.some((scheme) => scheme === schemeOf(address))) return;
    if (!isWeb(address)) this.handleOwn?.(address);
    else if (isOutside(address)) window.open(address);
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
