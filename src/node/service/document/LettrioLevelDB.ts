/*
 * Stores entries as JSON values under text keys in a LevelDB folder, one folder for each sign-in's
 * vid and corpId. Documents come in through handle, which picks an operation by name, and the
 * operations do their work inside use. The folder is opened at the first call, and later calls
 * share the promise kept in opening. Where damage shows, at the opening or during work, mend
 * copies the files aside, repairs the folder and, if that is not enough, starts an empty one. The
 * end of the sign-in closes the store.
 */
import { cp, rm } from "node:fs/promises";
import { join } from "node:path";
import { ClassicLevel } from "classic-level";
import type { ServiceOf } from "@/common/contract/calls";
import type { StoreCondition, StoredEntry } from "@/common/contract/documentServices";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Logger } from "@/common/logsink";
import type { SignIn } from "@/node/service/login/SignIn";

type Service = ServiceOf<"LettrioLevelDB">;
type Store = ClassicLevel<string, unknown>;

/**
 * The names that handle accepts. handle itself is missing, so a call can't be wrapped in another
 * one. A new operation has to be added here before documents can ask for it.
 */
const operations: ReadonlySet<string> = new Set(["get", "getAll", "set", "deleteAndWrite"] satisfies Array<keyof Service>);

/** What a member's documents keep on this machine. Some of it is nowhere else: words that have not reached the server yet. */
export class LettrioLevelDB implements Service {
  private readonly log = new Logger("node/service/LettrioLevelDB");
  private readonly folder: string;
  private opening?: Promise<Store>;

  constructor(
    private readonly signIn: Pick<SignIn, "vid" | "corpId" | "signal" | "onEnd">,
    userData: string,
  ) {
    // Encoding turns a slash into %2F, so the owner stays a single folder name below the store's
    // directory.
    const owner = `${encodeURIComponent(signIn.vid)}_${encodeURIComponent(signIn.corpId)}`;
    this.folder = join(userData, LETTRIO_TYPE.STORE_DIR_PATH, owner);
    signIn.onEnd(async () => (await this.opening?.catch(() => undefined))?.close()); // who wanted it has heard of the failure
  }

  /** For documents, which name the operation themselves. */
  async handle({ method, params }: Parameters<Service["handle"]>[0]): Promise<unknown> {
    // The name comes from outside and indexes this object directly. TypeScript's private doesn't
    // exist at run time, so without the list begin or mend could be called as well.
    if (!operations.has(method)) throw new Error("the store has no such operation");
    return await (this[method] as (...args: readonly unknown[]) => Promise<unknown>)(...params);
  }

  async get({ _conditions: [condition] }: Parameters<Service["get"]>[0]): Promise<unknown> {
    // Type 4 carries one whole key. Only the first condition is looked at.
    if (condition?.type !== 4) throw new Error("one key is asked for at a time");
    return await this.use((store) => store.get(condition.value));
  }

  async getAll(
    { _conditions: conditions }: Parameters<Service["getAll"]>[0],
    options?: Parameters<Service["getAll"]>[1],
  ): ReturnType<Service["getAll"]> {
    // Gives pairs with values, plain keys with the keys option, or else counts by group. Keys and
    // values are read in one piece of work, so that after a repair both come from the mended
    // store. getMany answers in the order of its keys, which lets the index join them.
    if (options?.values) {
      return await this.use(async (store) => {
        const keys = await findKeys(store, conditions);
        const values = await store.getMany(keys);
        return keys.map((key, at) => ({ key, value: values[at] }));
      });
    }
    const keys = await this.use((store) => findKeys(store, conditions));
    const [first] = conditions;
    // Groups are told apart by what follows the common prefix. With lower "a_" the search for "_"
    // begins at index 2, so that "a_x_1" falls under "a_x_" and not under "a_".
    return options?.keys ? keys : countGroups(keys, first?.type === 1 ? first.value.lower.length : 0);
  }

  async set(entries: readonly StoredEntry[]): Promise<void> {
    await this.deleteAndWrite([], entries);
  }

  async deleteAndWrite(conditions: readonly StoreCondition[], entries: readonly StoredEntry[]): Promise<void> {
    await this.use(async (store) => {
      const gone = await findKeys(store, conditions);
      // A batch is written as a whole or not at all. Deletions come first, since the later
      // operation on a key wins: an entry that matches a condition and is also written ends with
      // its new value.
      await store.batch([
        ...gone.map((key) => ({ type: "del", key }) as const),
        ...entries.map(({ key, value }) => ({ type: "put", key, value }) as const),
      ]);
    });
  }

  /** Damage may show long after the opening, and would then fail each write for good. */
  private async use<Answer>(work: (store: Store) => Promise<Answer>): Promise<Answer> {
    // The promise is kept to compare with later. If several calls fail on the same store, the
    // first replaces this.opening and the others see the difference, so one mending serves them
    // all. The store is closed before its files are copied and repaired. Work may run twice, so it
    // must bear repeating; a second failure goes to the caller.
    const opening = this.getStore();
    const store = await opening;
    try {
      return await work(store);
    } catch (error) {
      if (!isDamaged(error)) throw error;
      if (this.opening === opening) void this.begin(store.close().then(() => this.mend(error)));
      return await work(await this.getStore());
    }
  }

  private getStore(): Promise<Store> {
    return this.opening ?? this.begin(this.open());
  }

  /** After a failure the next one tries again. */
  private begin(opening: Promise<Store>): Promise<Store> {
    this.opening = opening;
    // Clearing the field lets the next getStore open again instead of handing out the same
    // failure. The caller still gets the rejection through the returned promise.
    opening.catch(() => (this.opening = undefined));
    return opening;
  }

  private async open(): Promise<Store> {
    try {
      return await this.openFolder();
    } catch (error) {
      if (!isDamaged(error)) throw error;
      return await this.mend(error);
    }
  }

  private async openFolder(): Promise<Store> {
    this.signIn.signal.throwIfAborted(); // nobody would close it any more
    const store: Store = new ClassicLevel(this.folder, { valueEncoding: "json" });
    await store.open();
    return store;
  }

  /** Goes on with all that can still be read. The damaged files are kept beside it. */
  private async mend(damage: unknown): Promise<Store> {
    const aside = `${this.folder}.damaged-${Date.now()}`;
    this.log.error(`the store of documents is damaged, ${aside} keeps its files:`, damage);
    // The copy comes before the repair, which may drop what it can't read. If copying fails, the
    // folder is left as it was.
    await cp(this.folder, aside, { recursive: true });
    try {
      await ClassicLevel.repair(this.folder);
      return await this.openFolder();
    } catch (error) {
      // Only damage leads to the removal below. Any other failure, such as an ended sign-in,
      // leaves the files in place.
      if (!isDamaged(error)) throw error;
      this.log.error("it can't be repaired, and begins anew:", error);
      await rm(this.folder, { recursive: true });
      return await this.openFolder();
    }
  }
}

/** An error at the opening has the reason as its cause. */
function isDamaged(error: unknown): boolean {
  const { code, cause } = error as NodeJS.ErrnoException;
  return code === "LEVEL_CORRUPTION" || (cause as NodeJS.ErrnoException | undefined)?.code === "LEVEL_CORRUPTION";
}

async function findKeys(store: Store, conditions: readonly StoreCondition[]): Promise<string[]> {
  const found: string[] = [];
  for (const condition of conditions) {
    if (condition.type === 4) {
      // A whole key is taken without looking it up, so it may not exist. Deleting it then does
      // nothing.
      found.push(condition.value);
      continue;
    }
    const { lower, lowerOpen } = condition.value;
    // Keys come in sorted order, so those with the prefix lie together, and the first one without
    // it ends the search. lowerOpen leaves out the key that equals the prefix itself.
    for await (const key of store.keys(lowerOpen ? { gt: lower } : { gte: lower })) {
      if (!key.startsWith(lower)) break;
      found.push(key);
    }
  }
  return found;
}

/** Keys that go on alike up to their next "_" are one group; a key by itself stands as it is. */
function countGroups(
  keys: readonly string[],
  prefixLength: number,
): ReadonlyArray<{ readonly key: string; readonly count: number }> {
  const groups = new Map<string, { key: string; count: number }>();
  for (const key of keys) {
    const end = key.indexOf("_", prefixLength) + 1;
    const name = end === 0 ? key : key.slice(0, end);
    const group = groups.get(name);
    // The first key of a group stands under its full name until a second one comes. "a_1", "a_2"
    // and "b" give "a_" with 2 and "b" with 1, while "a_1" alone stays "a_1".
    if (group) Object.assign(group, { key: name, count: group.count + 1 });
    else groups.set(name, { key, count: 1 });
  }
  return [...groups.values()];
}
