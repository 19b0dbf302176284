import { inject, type Component, type InjectionKey } from "vue";
import type { Undo } from "@/common/cleanup";

/** The window of the page, as its buttons command it. */
export type OwnWindow = {
  /** On a Mac: in full screen. */
  readonly isMax: () => boolean;
  /** Whoever has changed it. */
  readonly onMaxChange: (listener: (isMax: boolean) => void) => Undo;
  readonly min: () => unknown;
  readonly toggleMax: () => unknown;
  readonly close: () => unknown;
};

/** What widgets need of the page that holds them. They know neither its store nor its platform. */
type WidgetHost = {
  readonly isMac: boolean;
  /** Switches the shortcuts of the page off while a dialog lies above it; the answer switches them on again. */
  readonly holdShortcuts: () => Undo;
  readonly ownWindow: OwnWindow;
  /** Where a link of a server's markup leads is the page's affair. */
  readonly openLink: (address: string) => void;
  /** The way to the company's support, in the headers that ask for it. It is told where it stands. */
  readonly contactUs?: Component<{ from?: string }>;
};

const nothing = (): void => {};

const alone: WidgetHost = {
  isMac: navigator.userAgent.includes("Mac OS"),
  holdShortcuts: () => nothing,
  openLink(address) {
    if (/^https?:/i.test(address)) window.open(address, "_blank", "noopener");
  },
  ownWindow: { isMax: () => false, onMaxChange: () => nothing, min: nothing, toggleMax: nothing, close: nothing },
};

export const widgetHostKey: InjectionKey<Partial<WidgetHost>> = Symbol("widgetHost");

export const useWidgetHost = (): WidgetHost => ({ ...alone, ...inject(widgetHostKey, {}) });
