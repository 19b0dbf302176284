import { inject, type InjectionKey } from "vue";
import type { Undo } from "@/common/cleanup";

/** What widgets need of the page that holds them. They know neither its store nor its platform. */
export type WidgetHost = {
  readonly isMac: boolean;
  /** Switches the shortcuts of the page off while a dialog lies above it; the answer switches them on again. */
  readonly holdShortcuts: () => Undo;
};

const alone: WidgetHost = {
  isMac: navigator.userAgent.includes("Mac OS"),
  holdShortcuts: () => () => {},
};

export const widgetHostKey: InjectionKey<Partial<WidgetHost>> = Symbol("widgetHost");

export const useWidgetHost = (): WidgetHost => ({ ...alone, ...inject(widgetHostKey, {}) });
