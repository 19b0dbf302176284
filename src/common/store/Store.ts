import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";

/**
 * One concern of the state: its defaults, the functions that alone change it, and what can be worked out from it. All names
 * are global to the store; a mutation that several modules have runs in each of them.
 */
type Module = {
  readonly state: () => object;
  readonly mutations: Readonly<Record<string, (state: never, payload: never) => void>>;
  readonly getters: Readonly<Record<string, (state: never, root: never) => unknown>>;
  /** Mutations that a page may have run in the shell, from where they come back to it as to all others. */
  readonly actions: readonly string[];
};
type Modules = Readonly<Record<string, Module>>;

/**
 * Mutations replace the fields of the state, never what lies in them: pages notice the former alone. Getters see the state of
 * their module, then that of the whole store.
 */
export const defineModule = <
  State extends object,
  Mutations extends Readonly<Record<string, (state: State, payload: never) => void>>,
  Getters extends Readonly<Record<string, (state: Readonly<State>, root: never) => unknown>>,
  Action extends keyof Mutations & string = never,
>(module: {
  readonly state: () => State;
  readonly mutations: Mutations;
  readonly getters?: Getters;
  readonly actions?: readonly Action[];
}) => ({ getters: {} as Getters, actions: [] as readonly Action[], ...module });

type StateOf<M extends Modules> = { readonly [Key in keyof M]: Readonly<ReturnType<M[Key]["state"]>> };

type Getters<M extends Modules> = M[keyof M]["getters"];
/** A module without getters counts as one with any: those have no names. */
type NameOf<Table> = Table extends unknown ? (string extends keyof Table ? never : keyof Table & string) : never;
type Named<Table, Name extends string> = Table extends { readonly [N in Name]: infer Member } ? Member : never;
type GettersOf<M extends Modules> = {
  readonly [Name in NameOf<Getters<M>>]: Named<Getters<M>, Name> extends (...args: never) => infer Value ? Value : never;
};

export type MutationOf<M extends Modules> = NameOf<M[keyof M]["mutations"]>;
export type ActionOf<M extends Modules> = M[keyof M]["actions"][number] & MutationOf<M>;
/** What follows the name: one payload, which may be optional, or nothing. */
export type PayloadOf<M extends Modules, Name extends string> =
  Named<M[keyof M]["mutations"], Name> extends (state: never, ...payload: infer Payload) => void ? Payload : never;
/** Any mutation with what fits it. */
type ChangeOf<M extends Modules> = {
  [Name in MutationOf<M>]: { readonly type: Name; readonly payload: PayloadOf<M, Name>[0] };
}[MutationOf<M>];

/** A change on its way between processes. */
export type StoreMessage = { readonly type: string; readonly payload?: unknown };

/** How readers are told of changes: by Vue in pages, not at all in the shell. */
type Reactivity = {
  readonly watched: <State extends object>(state: State) => State;
  readonly computed: <Value>(read: () => Value) => { readonly value: Value };
};
const noReactivity: Reactivity = {
  watched: (state) => state,
  computed: (read) => ({
    get value() {
      return read();
    },
  }),
};

/** State that is read freely and changed by named mutations only. */
export class Store<M extends Modules> {
  readonly state: StateOf<M>;
  readonly getters: GettersOf<M>;
  private readonly mutations = new Map<string, Array<(payload: unknown) => void>>();
  private readonly listeners = new Events<{ change: (change: ChangeOf<M>) => void }>();

  constructor(modules: M, { watched, computed }: Reactivity = noReactivity) {
    const root: Record<string, object> = {};
    const getters = {};
    for (const [key, module] of Object.entries(modules)) {
      const state = watched(module.state());
      root[key] = state;
      for (const [name, mutate] of Object.entries(module.mutations)) {
        const known = this.mutations.get(name) ?? [];
        this.mutations.set(name, [...known, (payload) => mutate(state as never, payload as never)]);
      }
      for (const [name, read] of Object.entries(module.getters)) {
        const value = computed(() => read(state as never, root as never));
        Object.defineProperty(getters, name, { enumerable: true, get: () => value.value });
      }
    }
    this.state = root as StateOf<M>;
    this.getters = getters as GettersOf<M>;
  }

  commit<Name extends MutationOf<M>>(type: Name, ...[payload]: PayloadOf<M, Name>): void {
    this.apply({ type, payload });
  }

  /** Hears each change after it was made. */
  subscribe(listener: (change: ChangeOf<M>) => void): Undo {
    return this.listeners.on("change", listener);
  }

  /** Hears when the selected value has become another one. */
  watch<Value>(select: (state: StateOf<M>) => Value, onChange: (value: Value, before: Value) => void): Undo {
    let known = select(this.state);
    return this.subscribe(() => {
      const before = known;
      known = select(this.state);
      if (known !== before) onChange(known, before);
    });
  }

  /** Names that this store lacks change nothing. `passOn` comes before the listeners, who may cause further changes. */
  protected apply(change: StoreMessage, passOn?: () => void): void {
    const mutations = this.mutations.get(change.type) ?? [];
    for (const mutate of mutations) mutate(change.payload);
    passOn?.();
    if (mutations.length > 0) this.listeners.emit("change", change as ChangeOf<M>);
  }
}
