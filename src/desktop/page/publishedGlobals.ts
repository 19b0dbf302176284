import type { PublishedEntry } from "@/desktop/desktopPublished";
import type { Target } from "@/desktop/page/messages";

type View = Record<string, unknown>;

/** The road to the shell: one way waits for the answer, the other blocks. */
type Road = { ask(target: Target): Promise<unknown>; block(target: Target): unknown };

/** What the shell publishes, as objects of this page: fields are read from a copy, functions run in the shell. */
export class PublishedGlobals {
  private readonly entries = new Map<string, PublishedEntry>();
  private readonly views = new Map<string, View>();

  constructor(private readonly link: Road) {}

  put(entry: PublishedEntry): void {
    if (membersOf(this.entries.get(entry.path)) !== membersOf(entry)) this.views.clear();
    this.entries.set(entry.path, entry);
  }

  /** "mainThings" gives the thing of that name, or a table of all whose names begin with "mainThings.". */
  read(name: string): unknown {
    const entry = this.entries.get(name);
    if (entry && "value" in entry) return entry.value;
    if (entry && "isFunction" in entry) return (...args: unknown[]) => this.link.block({ path: name, member: "", args });
    const known = this.views.get(name);
    if (known) return known;
    const view = entry ? this.viewOf(entry) : this.tableOf(name);
    if (view) this.views.set(name, view);
    return view;
  }

  private tableOf(name: string): View | undefined {
    const start = `${name}.`;
    const paths = [...this.entries.keys()].filter((path) => path.startsWith(start));
    if (paths.length === 0) return undefined;
    const table: View = {};
    for (const path of paths)
      Object.defineProperty(table, path.slice(start.length), { enumerable: true, get: () => this.read(path) });
    return table;
  }

  private viewOf({ path, members }: Extract<PublishedEntry, { members: unknown }>): View {
    const view: View = {};
    for (const [member, kind] of Object.entries(members)) {
      if (kind === "value") Object.defineProperty(view, member, { enumerable: true, get: () => this.field(path, member) });
      else if (kind === "sync") view[member] = (...args: unknown[]) => this.link.block({ path, member, args });
      else view[member] = (...args: unknown[]) => this.link.ask({ path, member, args });
    }
    return view;
  }

  private field(path: string, member: string): unknown {
    const entry = this.entries.get(path);
    return entry && "values" in entry ? entry.values[member] : undefined;
  }
}

/** Tells whether a view made before still fits. */
function membersOf(entry: PublishedEntry | undefined): string | undefined {
  if (!entry) return undefined;
  return "members" in entry ? JSON.stringify(entry.members) : "";
}
