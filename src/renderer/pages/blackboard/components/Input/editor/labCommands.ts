/** Experimental switches of the board window that are also set by typing, and what they hold for "on" and "off". */
const switches: Readonly<Record<string, readonly [key: string, on: number, off: number]>> = {
  showfloor: ["hide_floor", 0, 1],
  "markdown-rendering": ["hide_markdown_rendering", 0, 1],
  "enable-notification": ["enable_notification", 1, 0],
  darkmode: ["dark_mode", 1, 0],
};

/** `text` names it in reports. */
export type LabCommand = {
  readonly kind: "switch" | "log" | "tasks";
  readonly lab?: Readonly<Record<string, number>>;
  readonly text: string;
};

/** Nothing for a text that is posted like any other. */
export function readLabCommand(text: string): LabCommand | undefined {
  const [, word = "", state = ""] = /^\/blackboard\s([\w-]+)\s(on|off)$/.exec(text) ?? [];
  const found = Object.hasOwn(switches, word) ? switches[word] : undefined;
  if (found) {
    const [key, on, off] = found;
    return { kind: "switch", lab: { [key]: state === "on" ? on : off }, text: `/${key} ${state}` };
  }
  if (/^\/blackboard\slog$/.test(text)) return { kind: "log", text: "/blackboard log" };
  return /^\/blackboard\stasks$/.test(text) ? { kind: "tasks", text: "/blackboard tasks" } : undefined;
}
