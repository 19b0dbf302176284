import type { PageWindowOptions } from "@/common/contract/shellModules";
import type { WindowOptions } from "@/desktop/types";

const measures = ["x", "y", "width", "height", "minWidth", "minHeight", "maxWidth", "maxHeight"] as const;
const switches = ["frame", "resizable", "minimizable", "maximizable", "fullscreenable"] as const;

type Chosen = Pick<WindowOptions, (typeof measures)[number] | (typeof switches)[number]>;

/** What a page may decide about a window that it asks for: its look, never what runs in it or where its session lies. */
export function readPageWindowOptions(options: PageWindowOptions): Chosen {
  const given = (names: readonly string[], type: string) =>
    names.filter((name) => typeof options[name] === type).map((name) => [name, options[name]]);
  return Object.fromEntries([...given(measures, "number"), ...given(switches, "boolean")]) as Chosen;
}
