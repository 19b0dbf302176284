/*
 * Runs the modules around the drive folder against real files, with spies only where a disk must
 * refuse or stay silent. Each test starts with a new `drive` that holds `space/a.txt` with the
 * content "a". It lies one level below the temporary `folder`, so that tests can put neighbours
 * beside it and see that they survive. Several tests need Linux: they use `/dev/shm` as a second
 * disk, `/proc` to find child processes, and `mkfifo`.
 */
import { execFileSync } from "node:child_process";
import {
  closeSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setLogSink } from "@/common/logsink";
import { encodeFileName } from "@/common/node/encodeFileName";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { readDriveMark, writeDriveMark } from "@/node/service/disk/DriveMark";
import { ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import { FileUtils } from "@/node/service/disk/FileUtils";
import { FsChecksum } from "@/node/service/disk/FsChecksum";
import { MovingTree } from "@/node/service/disk/MovingTree";
import { PrivateTrash } from "@/node/service/disk/PrivateTrash";
import { Stats } from "@/node/service/disk/Stats";
import { ProcessPool } from "@/node/service/shell/ProcessPool";

let folder: string;
let drive: string;
let files: FileUtils;
const at = (name: string): string => join(drive, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-files-"));
  drive = join(folder, "drive");
  mkdirSync(at("space"), { recursive: true });
  writeFileSync(at("space/a.txt"), "a");
  files = openTestDisk(() => drive);
});
afterEach(() => {
  rmSync(folder, { recursive: true });
});

/**
 * The long names are cut by bytes, not characters: each 计 takes 3 in UTF-8. With ".docx", 83 of
 * them make 254 bytes, and one more would make 257, above the 255 that common Linux disks allow.
 * With " (12).docx", 81 make 253 and 82 would make 256. The number and the extension survive the
 * cut.
 */
const names = [
  { platform: "win32", name: 'a\t?"/\\<>*|:b..', want: "a__________b._" },
  { platform: "win32", name: "CON.tar.gz", want: "CON_.tar.gz" },
  { platform: "win32", name: "blank ", want: "blank_" },
  { platform: "linux", name: "a:b?/c.", want: "a:b?_c." },
  { platform: "linux", name: "line\nbreak\u0085\0", want: "line_break__" },
  { platform: "linux", name: "..", want: "._" },
  { platform: "linux", name: ".", want: "_" },
  { platform: "linux", name: "", want: "_" },
  { platform: "linux", name: ".nimbra", want: "_nimbra" },
  { platform: "linux", name: `${"计".repeat(90)}.docx`, want: `${"计".repeat(83)}.docx` },
  { platform: "linux", name: `${"计".repeat(90)} (12).docx`, want: `${"计".repeat(81)} (12).docx` },
] as const;
test.each(names)("a name from the server stays one name on the disk: $platform $name", ({ platform, name, want }) => {
  expect(encodeFileName(name, platform)).toBe(want);
  // Encoding a name a second time must change nothing, or a name read back from the disk would no
  // longer match its own file.
  expect(encodeFileName(want, platform)).toBe(want);
});

test("a name that the disk refuses becomes one that disks for Windows take", async () => {
  // Bound before the spy takes its place, since the spy itself calls the real method for the names
  // that it lets through.
  const give = files.taken.give.bind(files.taken);
  vi.spyOn(files.taken, "give").mockImplementation(async (file, to) => {
    if (to.includes(":")) throw Object.assign(new Error("no such name here"), { code: "EINVAL" });
    return give(file, to);
  });
  writeFileSync(at("a_b.txt"), "another one");
  // "a:b.txt" is refused, "a_b.txt" is held by another file, and so the number is added to the
  // replaced name, not to the wished one.
  expect(await files.giveFreely(at("space/a.txt"), at("a:b.txt"))).toBe(at("a_b(1).txt"));
  expect(readFileSync(at("a_b(1).txt"), "utf8")).toBe("a");
});

test("removes what lies in the drive folder, and nothing else", async () => {
  mkdirSync(join(folder, "drive2"));
  mkdirSync(join(folder, "other"));
  // Leads out of the drive to the folder above it, so `link/other` looks as if it were inside but
  // is not.
  symlinkSync(folder, at("link"));
  // The second is built without `join`, which would resolve the ".." before `remove` sees it.
  // "drive2" begins with the drive's own path, so comparing beginnings without a separator would
  // let it through.
  const refused = [drive, `${drive}/space/..`, `${drive}2`, at("../other"), at("link/other"), "/"];
  for (const path of refused) await files.remove(path);
  expect(refused.filter((path) => !existsSync(path))).toEqual([]);

  await files.remove(at("space"));
  await files.remove(at("gone"));
  // Only the link may go. If its target were followed, `folder` would vanish with everything in
  // it, which the last of the three checks would show.
  await files.remove(at("link"));
  expect([existsSync(at("space")), existsSync(at("link")), existsSync(folder)]).toEqual([false, false, true]);
});

test("renames without overwriting, copies whole folders, marks the folders it makes", async () => {
  expect(await files.rename(at("space"), at("renamed"))).toBe("done");
  expect(await files.copy(at("renamed"), at("copy"))).toBe("done");
  await files.mkdir(at("deep/folder"));
  writeFileSync(at("copy/b.txt"), "b");
  expect(await files.rename(at("copy/b.txt"), at("copy/a.txt"))).toBe("taken");
  expect(await files.rename(at("nothing"), at("something"))).toBe("missing");
  expect(readFileSync(at("copy/a.txt"), "utf8")).toBe("a");
  expect(existsSync(at("copy/b.txt"))).toBe(true);
  expect(readFileSync(at("deep/folder/.Nimbra"), "utf8")).toBe(at("deep/folder"));
});

test("two names of a file are not two spellings of one", async () => {
  // Both names share one inode, so comparing inodes alone would take them for the same entry.
  linkSync(at("space/a.txt"), at("space/b.txt"));
  expect(await files.sameFile(at("space/a.txt"), at("space/b.txt"))).toBe(false);
  expect(await files.sameFile(at("space/a.txt"), at("space/a.txt"))).toBe(true);
});

test("a file that can't get its new name keeps the old one", async () => {
  await expect(files.rename(at("space/a.txt"), at("gone/a.txt"))).rejects.toThrow("ENOENT");
  expect(readFileSync(at("space/a.txt"), "utf8")).toBe("a");
});

test("a withdrawn copy stays while a program has it open, and the next start finds what was written there", async () => {
  const path = at("space/a.txt");
  // The handle belongs to the file and not to its path: what is written through it later arrives
  // wherever the withdrawn copy lies by then.
  const program = openSync(path, "a");
  onTestFinished(() => closeSync(program));
  await files.trash.withdraw(path, await Stats.state(path), path);
  expect(await files.trash.makeRoom()).toBe(false);
  writeSync(program, " and more");
  // A new object on the same root knows nothing from memory, as after a restart. It has to learn
  // from the disk that the copy was written to.
  const next = new PrivateTrash(files.root);
  await next.autoClean();
  expect(await next.findWritten()).toMatchObject([{ origin: path }]);
});

test("old versions that come to another disk with the drive folder don't seem to have been written to", async () => {
  const path = at("space/a.txt");
  await files.trash.withdraw(path, await Stats.state(path), path);
  // The copies on the other file system are new files with inodes and change times of their own,
  // and these differences must not pass for writing.
  const to = join(mkdtempSync("/dev/shm/nb-files-"), "drive");
  onTestFinished(() => rmSync(dirname(to), { recursive: true }));
  await new MovingTree(drive, to).copy();
  const { trash } = openTestDisk(() => to);
  await trash.autoClean();
  expect(await trash.findWritten()).toEqual([]);
});

test("what a copy to another disk has left there when the program was killed goes with the next try", async () => {
  const folder = mkdtempSync("/dev/shm/nb-files-");
  const seen = new Set<string>();
  // The draft exists only while the copy is under way, so its name has to be caught by watching.
  const watcher = watch(folder, (_kind, name) => seen.add(name!));
  onTestFinished(() => {
    watcher.close();
    rmSync(folder, { recursive: true });
  });
  // A hard link can't cross disks, so `give` goes by way of `whileCopied`, which puts a draft
  // beside the target.
  expect(await files.giveFreely(at("space/a.txt"), join(folder, "a.txt"))).toBe(join(folder, "a.txt"));
  const draft = await vi.waitUntil(() => [...seen].find((name) => name !== "a.txt"));
  // Plays the part of a killed program's leftover. The draft's name comes from a digest of the
  // source path, so the second move from the same path meets this very file, removes it and copies
  // anew. The source has to be written again because the first move took it away.
  writeFileSync(join(folder, draft), "half");
  writeFileSync(at("space/a.txt"), "a");
  await files.giveFreely(at("space/a.txt"), join(folder, "a.txt"));
  expect(readdirSync(folder).toSorted()).toEqual(["a(1).txt", "a.txt"]);
});

test("a drive folder that comes back at this moment keeps its own mark", async () => {
  await writeDriveMark(drive, { id: "own", counts: { 1: 7 } });
  await expect(writeDriveMark(drive, { id: "other", counts: { 1: 8 } })).rejects.toThrow("another drive folder");
  // The refused mark must leave no trace either: no changed counts, and no additional file in the
  // folder.
  expect([await readDriveMark(drive), readdirSync(drive).toSorted()]).toEqual([
    { id: "own", counts: { 1: 7 } },
    [".Nimbra", "space"],
  ]);
});

test("thousands of copies take their turns: each needs memory", async () => {
  const copies = Array.from({ length: 200 }, () => files.copyToTemp(at("space/a.txt")));
  // As soon as one copy is done, fewer than 100 of the 200 may have left something in the folder.
  // Had all begun at once, there would be more.
  await Promise.race(copies);
  expect(readdirSync(at(".Temp")).length).toBeLessThan(100);
  expect(new Set((await Promise.all(copies)).map(({ path }) => readFileSync(path, "utf8")))).toEqual(new Set(["a"]));
});

test("before it is known which folder the drive is, nothing is tried in it: it may be an empty mount point", async () => {
  const before = readdirSync(drive);
  await files.names.read();
  expect(readdirSync(drive)).toEqual(before);
});

test("a disk that does not answer takes names as before, and before its first answer nobody makes rules up", async () => {
  const silent = openTestDisk(() => drive);
  // Both know their folder now, but only `files` goes on to read the rules of its disk. That is
  // the one difference between the two answers below.
  for (const { root } of [files, silent]) root.hold(await root.identify());
  const rules = await files.names.read();
  // A promise that never settles stands for the silent disk. The clock is replaced only after the
  // real reads above, and then ten seconds pass at once.
  for (const { root } of [files, silent]) vi.spyOn(root, "identify").mockReturnValue(new Promise(() => {}));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = Promise.allSettled([files.names.read(), silent.names.read()]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await answers).toMatchObject([{ value: rules }, { status: "rejected" }]);
});

test("a copy that can't be made fails its caller", async () => {
  await expect(files.copy(at("space"), at("space/a.txt/below"))).rejects.toThrow();
});

test("digests of large files come from other processes, at most four, none left behind", async () => {
  const lines: string[] = [];
  setLogSink(({ msg }) => lines.push(msg.join(" ")), 1);
  writeFileSync(at("empty"), "");
  writeFileSync(at("block"), Buffer.alloc(8192, 1));
  // Even the empty file is larger than -1 bytes, so all eight tasks go to worker processes.
  const checksum = new FsChecksum(-1); // all are large
  const empty = { success: true, filePath: at("empty"), checksum: "d41d8cd98f00b204e9800998ecf8427e" };
  expect(
    await Promise.all([
      ...Array.from({ length: 6 }, () => checksum.md5(at("empty"))),
      checksum.md5(at("gone")),
      checksum.sha1(at("block")),
    ]),
  ).toEqual([
    ...Array<object>(6).fill(empty),
    { success: false, filePath: at("gone") },
    { success: true, filePath: at("block"), checksum: "4d7b2a36c5387decf799352a3751883b7ceb96aa" },
  ]);
  // Eight tasks wait at once, yet no fifth worker may appear. The last line has to report the
  // removal that leaves none.
  expect(lines.join("\n")).toContain("Create a new worker 1");
  expect(lines.join("\n")).not.toContain("Create a new worker 5");
  expect(lines.at(-1)).toContain("Remove worker 0");
  // Emptied in place, because the log sink keeps pushing to this same array. With the usual limit,
  // 8192 bytes are digested without a worker, so it stays empty.
  lines.length = 0;
  expect(await new FsChecksum().sha1(at("block"))).toMatchObject({ checksum: "4d7b2a36c5387decf799352a3751883b7ceb96aa" });
  expect(lines).toEqual([]);
});

test("a worker that dies fails its own task, and those that wait get another one", async () => {
  // Nobody opens the pipe for writing, so the worker that reads it can't finish by itself.
  execFileSync("mkfifo", [at("endless")]);
  const children = (): string[] => readFileSync(`/proc/self/task/${process.pid}/children`, "utf8").trim().split(" ");
  const before = children();
  // With room for one worker, the second task has to wait behind the hanging one.
  const pool = new ProcessPool("dying", "md5Script", 1);
  const hanging = pool.post({ algorithm: "md5", filePath: at("endless") });
  const waiting = pool.post({ algorithm: "md5", filePath: at("space/a.txt") });
  // Only children that were not there before are ended; `kill` sends SIGTERM when no signal is
  // named.
  for (const pid of children()) if (!before.includes(pid)) process.kill(Number(pid));
  await expect(hanging).rejects.toThrow("SIGTERM");
  expect(await waiting).toMatchObject({ checksum: "0cc175b9c0f1b6a831c399e269772661" });
});

test("a reported crash dump is known again", async () => {
  const dump = at("space/a.txt");
  expect(await ExtendedAttributeHelper.isReported(dump)).toBe(false);
  await ExtendedAttributeHelper.setReported(dump);
  expect(await ExtendedAttributeHelper.isReported(dump)).toBe(true);
  await expect(ExtendedAttributeHelper.setReported(at("gone"))).rejects.toThrow();
});
