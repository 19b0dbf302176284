import type { AppWindow, MemberTable, Published } from "@/desktop/types";

/** What a page knows of a published thing; its functions stay in the shell. */
export type PublishedEntry =
  | { readonly path: string; readonly value: unknown }
  | { readonly path: string; readonly isFunction: true }
  | { readonly path: string; readonly members: MemberTable; readonly values: Readonly<Record<string, unknown>> };

type Callable = (...args: unknown[]) => unknown;
type Thing =
  | { readonly value: unknown }
  | { readonly answer: () => unknown }
  | { readonly object: Readonly<Record<string, unknown>>; readonly members: MemberTable };

/** What own pages may read and call of the shell, whatever carries it. */
export class DesktopPublished implements Published {
  private readonly things = new Map<string, Thing>();
  private calling: AppWindow | undefined;

  constructor(
    /** Every page with a copy must have the new one before any later message. */
    private readonly onChanged: (entry: PublishedEntry) => void,
  ) {}

  set(name: string, value: unknown): void {
    this.put(name, { value });
  }

  setObject(path: string, object: object, members: MemberTable): void {
    this.put(path, { object: object as Readonly<Record<string, unknown>>, members });
  }

  setFunction(name: string, answer: () => unknown): void {
    this.put(name, { answer });
  }

  refresh(path: string): void {
    const thing = this.things.get(path);
    if (!thing) throw new Error(`nothing is published as "${path}"`);
    this.onChanged(describe(path, thing));
  }

  /** Everything, for a page that begins. */
  entries(): readonly PublishedEntry[] {
    return [...this.things].map(([path, thing]) => describe(path, thing));
  }

  caller(): AppWindow | undefined {
    return this.calling;
  }

  /** `member` is "" for a published function. */
  call(from: AppWindow, path: string, member: string, args: readonly unknown[]): unknown {
    this.calling = from;
    try {
      return this.run(path, member, args);
    } finally {
      this.calling = undefined;
    }
  }

  private run(path: string, member: string, args: readonly unknown[]): unknown {
    const thing = this.things.get(path);
    if (thing && "answer" in thing && member === "") return thing.answer();
    if (!thing || !("members" in thing) || !Object.hasOwn(thing.members, member) || thing.members[member] === "value")
      throw new Error(`pages can't call "${path}.${member}"`);
    if (typeof thing.object[member] !== "function") throw new Error(`the shell does not offer "${path}.${member}" yet`);
    return (thing.object[member] as Callable)(...args); // keeps the object as `this`
  }

  private put(path: string, thing: Thing): void {
    this.things.set(path, thing);
    this.onChanged(describe(path, thing));
  }
}

function describe(path: string, thing: Thing): PublishedEntry {
  if ("value" in thing) return { path, value: thing.value };
  if ("answer" in thing) return { path, isFunction: true };
  const { object, members } = thing;
  const names = Object.keys(members).filter((name) => members[name] === "value");
  return { path, members, values: Object.fromEntries(names.map((name) => [name, object[name]])) };
}
