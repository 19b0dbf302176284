import { mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { deserialize, serialize } from "node:v8";
import { replaceFile } from "@/common/node/replaceFile";
import { Boards } from "./boards/Boards";
import { AccessChanges } from "./company/accessChanges";
import { Company, firstSettings } from "./company/company";
import { DirectoryChanges } from "./company/directoryChanges";
import { factsOf } from "./company/entryFacts";
import { FileChanges } from "./company/fileChanges";
import { Messages } from "./company/messages";
import { Random } from "./company/random";
import { Entry, Space } from "./company/space";
import { SpaceChanges } from "./company/spaceChanges";
import { Uploads } from "./company/uploads";
import { DocumentTexts } from "./documents/DocumentTexts";
import { Filehub } from "./drive/filehub";
import { Sessions } from "./drive/sessions";
import { Templates } from "./drive/templates";
import type { Journal } from "./journal";
import { newServers, partsOf, type Memory } from "./world";

const newCompany = (): Company => new Company("", 0n, "", [], [], []);
const newSpace = (): Space => new Space("", 0, 0n, 0, "", 0, []);
const place = newSpace();

/** Makes an empty one of each class that a memory may hold. */
const classes: Readonly<Record<string, () => object>> = {
  Company: newCompany,
  Space: newSpace,
  Entry: () => new Entry("", place, place, factsOf("", 0, 0n, 0)),
  Random: () => new Random(""),
  Messages: () => new Messages(),
  Uploads: () => new Uploads(),
  DocumentTexts: () => new DocumentTexts(),
  DirectoryChanges: () => new DirectoryChanges(newCompany()),
  SpaceChanges: () => new SpaceChanges(newCompany()),
  FileChanges: () => new FileChanges(newCompany()),
  AccessChanges: () => new AccessChanges(newCompany()),
  Sessions: () => new Sessions(),
  Templates: () => new Templates(),
  Filehub: () => new Filehub(),
  Boards: () => new Boards(""),
};

type Instances = Readonly<Record<string, object[]>>;

const fileOf = (profile: string): string => join(profile, "standins", "memory");

/** Answers what earlier stand-ins of the profile have left; nothing when there were none. */
export function readMemory(profile: string): Memory | undefined {
  let bytes: Buffer;
  try {
    bytes = readFileSync(fileOf(profile));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
  const { memory, instances } = deserialize(bytes) as { memory: Memory; instances: Instances };
  for (const [name, found] of Object.entries(instances)) revive(found, classes[name] as () => object);
  for (const { company } of memory.companies) company.settings = { ...firstSettings, ...company.settings };
  return { ...newServers(), ...memory, companies: memory.companies.map((parts) => ({ ...partsOf(parts.company), ...parts })) };
}

/**
 * Writes it at the end, which is answered, and while nobody asks anything: a company with 100,000 files takes a second, for which
 * requests would wait.
 */
export function keepMemory(profile: string, memory: Memory, journal: Journal): () => Promise<void> {
  const file = fileOf(profile);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const write = (): void => replaceFile(file, serialize({ memory, instances: instancesIn(memory) }));
  let [asked, written] = [0, 0];
  const timer = setInterval(() => {
    const isQuiet = journal.length === asked;
    asked = journal.length;
    if (!isQuiet || written === asked) return;
    written = asked;
    try {
      write();
    } catch (error) {
      console.error("what the stand-ins know is not written:", error); // on a full disk they go on
    }
  }, 10_000);
  return async () => {
    clearInterval(timer);
    write();
  };
}

/** Gives them their class back. Fields that it has got since they were written begin as in a new one. */
function revive(instances: readonly object[], make: () => object): void {
  const sample = make();
  const fields = Object.keys(sample);
  for (const instance of instances) {
    Object.setPrototypeOf(instance, Object.getPrototypeOf(sample) as object);
    if (!fields.every((field) => Object.hasOwn(instance, field))) Object.assign(instance, { ...make(), ...instance });
  }
}

/** What is written keeps the fields of every object, but not its class. */
function instancesIn(memory: Memory): Instances {
  const instances: Instances = Object.fromEntries(Object.keys(classes).map((name) => [name, []]));
  const listOf = new Map<unknown, object[] | undefined>(
    [Object, Array, Map, Set, Uint32Array].map(({ prototype }) => [prototype, undefined]),
  );
  for (const [name, make] of Object.entries(classes)) listOf.set(Object.getPrototypeOf(make()), instances[name]);
  const seen = new Set<object>([memory]);
  // The set grows while it is gone through.
  for (const part of seen) {
    const prototype: unknown = Object.getPrototypeOf(part);
    if (!listOf.has(prototype)) throw new Error(`the memory of the stand-ins can't hold a ${part.constructor.name} yet`);
    listOf.get(prototype)?.push(part);
    const below = part instanceof Map ? [...part.keys(), ...part.values()] : part instanceof Set ? part : Object.values(part);
    for (const one of below as Iterable<unknown>) if (typeof one === "object" && one !== null) seen.add(one);
  }
  return instances;
}
