import { useWidgetHost } from "@/renderer/components/widgetHost";

/** How a shortcut is written on this system, for one that is given as "Ctrl+Shift+I". */
export function useKeyNames(): (keys: string) => string {
  const { isMac } = useWidgetHost();
  return (keys) => (isMac ? keys.replace("Ctrl", "⌘") : keys);
}
