import type { Fault } from "../../standins/faults";
import type { Random } from "../../standins/company/random";

/** Of the two members whose drive folders are kept in step. */
export type Who = 0 | 1;

type Doing<Name extends string, More> = Name extends string ? { readonly do: Name } & Readonly<More> : never;

/** Paths are below the space. What can't be done, because nothing is there or something is in the way, is left out. */
export type Act =
  /** By writing into the file, by a new one in its place, with a break in the middle, so that the file keeps its time, or with backups beside it. */
  | Doing<"save", { who: Who; at: string; how: "write" | "replace" | "slowly" | "keepTime" | "backUp" }>
  /** The file gets such an ending to its name, and a new one is made in its place. */
  | Doing<"keepEarlier", { who: Who; at: string; how: ".old" | " 2026" }>
  | Doing<"move" | "copy", { who: Who; at: string; to: string }>
  | Doing<"remove" | "makeFolder", { who: Who; at: string }>
  /** To the member's desktop, and from there to where it was. */
  | Doing<"takeOut", { who: Who; at: string }>
  | Doing<"putBack", { who: Who }>
  /** New folders and files, while the next steps are taken. */
  | Doing<"unpack", { who: Who; at: string }>
  /** A program opens the file, and from then on writes into the same one, wherever it is. */
  | Doing<"writeOn", { who: Who; at: string }>
  /** As pages do it. */
  | Doing<"moveInWindow", { who: Who; at: string; to: string }>
  | Doing<"removeInWindow" | "makeFolderInWindow", { who: Who; at: string }>
  /** A colleague's new file or version. */
  | Doing<"put" | "removeServed", { at: string }>
  | Doing<"moveServed", { at: string; to: string }>
  /** Of all the colleagues only the two members still see it. Made before where it is missing. */
  | Doing<"close", { at: string }>
  /** The member's client hears that the space has changed. */
  | Doing<"hear" | "quit" | "start", { who: Who }>
  /** The client dies at so many calls of disk, store or server from now. */
  | Doing<"kill", { who: Who; calls: number }>
  /** The client finds no room for larger files, its store included. */
  | Doing<"fillDisk", { who: Who; leftBytes: number }>
  | Doing<"jumpClock", { who: Who; byMs: number }>
  /** The drive folder is away for a while. The program may begin another one meanwhile. */
  | Doing<"unplug", { who: Who; forMs: number }>
  /** The drive folder is copied, or comes back as it was then: over what is there, or in its place. */
  | Doing<"backUp", { who: Who }>
  | Doing<"restore", { who: Who; how: "over" | "instead" }>
  /** The disk answers nothing about a folder, or about the whole drive folder, for a while. */
  | Doing<"breakDisk", { who: Who; at: string; forMs: number }>
  | Doing<"fail", { fault: Fault }>
  /** No server can be reached for a while. */
  | Doing<"cutLine", { forMs: number }>
  | Doing<"settle", object>;

/** What is done, and how long until the next one. */
export type Step = Act & { readonly pauseMs: number };

/** All that is kept in step lies in these folders, each in a space of its own. */
export const keptFolders = ["docs", "plans"] as const;
const folders = ["docs/", "docs/a/", "docs/b/", "docs/a/c/", "plans/"];
export const fileNames = ["x.txt", "y.txt", "z"];
const closable = ["docs/x.txt", "docs/z", "docs/a/x.txt", "docs/a/", "docs/b/"];

const faults: readonly Fault[] = [
  { peer: "drive", misdeed: { kind: "cut" } },
  { peer: "drive", misdeed: { kind: "lost" } },
  { peer: "drive", misdeed: { kind: "status", status: 503 } },
  { peer: "storage", misdeed: { kind: "cut" } },
  { peer: "storage", misdeed: { kind: "lost" } },
  { peer: "storage", misdeed: { kind: "half" } },
];

/** The same random numbers give the same steps. `mixesCases` has some names in another letter case. */
export function chooseSteps(random: Random, { mixesCases = false } = {}): Step[] {
  const spell = (path: string): string =>
    mixesCases ? path.replaceAll(/(?<=\/)./g, (letter) => (random.chance(0.3) ? letter.toUpperCase() : letter)) : path;
  /** In half of the rounds somebody closes something, and then most of it happens there. */
  const closed = random.chance(0.5) ? random.pick(closable) : undefined;
  const closedFolder = closed?.endsWith("/") ? closed.slice(0, -1) : undefined;
  const anyFile = (): string => random.pick(folders) + random.pick(fileNames);
  const closedFile = (): string => (closedFolder ? `${closedFolder}/${random.pick(fileNames)}` : closed!);
  const file = (): string => spell(closed && random.chance(0.5) ? closedFile() : anyFile());
  const folder = (): string =>
    spell(closedFolder && random.chance(0.5) ? closedFolder : random.pick(folders.slice(1, -1)).slice(0, -1));
  const entry = (): string => (random.chance(0.7) ? file() : folder());
  const who = (): Who => random.pick([0, 1]);
  const move = (): { at: string; to: string } =>
    random.chance(0.7) ? { at: file(), to: file() } : { at: folder(), to: folder() };
  const acts: ReadonlyArray<readonly [number, () => Act]> = [
    [8, () => ({ do: "save", who: who(), at: file(), how: random.pick(["write", "replace", "slowly", "keepTime", "backUp"]) })],
    [1, () => ({ do: "keepEarlier", who: who(), at: file(), how: random.pick([".old", " 2026"]) })],
    [4, () => ({ do: "move", who: who(), ...move() })],
    [1, () => ({ do: "copy", who: who(), at: file(), to: file() })],
    [2, () => ({ do: "remove", who: who(), at: entry() })],
    [1, () => ({ do: "takeOut", who: who(), at: entry() })],
    [1, () => ({ do: "putBack", who: who() })],
    [1, () => ({ do: "makeFolder", who: who(), at: folder() })],
    [1, () => ({ do: "unpack", who: who(), at: folder() })],
    [3, () => ({ do: "writeOn", who: who(), at: file() })],
    [2, () => ({ do: "moveInWindow", who: who(), ...move() })],
    [1, () => ({ do: "removeInWindow", who: who(), at: entry() })],
    [1, () => ({ do: "makeFolderInWindow", who: who(), at: folder() })],
    [3, () => ({ do: "put", at: file() })],
    [2, () => ({ do: "moveServed", ...move() })],
    [1, () => ({ do: "removeServed", at: entry() })],
    [3, () => ({ do: "hear", who: who() })],
    [1, () => ({ do: "quit", who: who() })],
    [1, () => ({ do: "start", who: who() })],
    [1, () => ({ do: "kill", who: who(), calls: random.between(1, 60) })],
    [1, () => ({ do: "fillDisk", who: who(), leftBytes: random.pick([30_000, 300_000]) })],
    [1, () => ({ do: "jumpClock", who: who(), byMs: random.pick([-86_400_000, -3_600_000, 3_600_000]) })],
    [1, () => ({ do: "unplug", who: who(), forMs: random.pick([20, 300, 1500]) })],
    [1, () => ({ do: "backUp", who: who() })],
    [1, () => ({ do: "restore", who: who(), how: random.pick(["over", "instead"]) })],
    [2, () => ({ do: "breakDisk", who: who(), at: random.pick(["", "docs", folder()]), forMs: random.pick([20, 300, 1500]) })],
    [1, () => ({ do: "fail", fault: { ...random.pick(faults), nth: random.between(1, 5) } })],
    [1, () => ({ do: "cutLine", forMs: random.pick([300, 1500]) })],
    [1, () => ({ do: "settle" })],
  ];
  const all = acts.flatMap(([weight, choose]) => Array.from({ length: weight }, () => choose));
  const steps = Array.from({ length: random.between(4, 16) }, () => ({
    ...random.pick(all)(),
    pauseMs: random.pick([0, 0, 20, 150, 400]),
  }));
  return closed ? [{ do: "close", at: closedFolder ?? closed, pauseMs: 0 }, ...steps] : steps;
}
