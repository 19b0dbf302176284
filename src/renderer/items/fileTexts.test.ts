/*
 * Checks the texts and CSS classes that lists show for files: sizes, parts of names, places,
 * pictures and sync badges. Sizes and places depend on the machine, so a faked desktop bridge
 * stands in for it and a test can switch it midway.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { getDocIconClass, getFileClassByName, getFileIconClass, isAudioFile, isVideoFile } from "@/renderer/items/fileClasses";
import { getSyncClass, getSyncDesc, hasProgress } from "@/renderer/items/fileItemRules";
import { getFileBaseName, getFileExt, getFileNameWithoutExt, getRelativeDirPath } from "@/renderer/items/fileNames";
import { formatFileSize } from "@/renderer/items/formatFileSize";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";

/**
 * The two facts are separate: platformBranch decides how sizes are counted, platform which
 * separator a path has.
 */
const on = (platformBranch: "win" | "mac", platform = "linux"): void =>
  void vi.stubGlobal("desktop", createFakeBridge({ facts: { platformBranch, platform } }));
// Set anew before each test, so one that switched to a Mac or to win32 doesn't affect the next.
beforeEach(() => on("win"));

/**
 * Edges of the units: 1535 / 1024 is about 1.499, yet "2 KB" is wanted, so rounding once to a
 * whole number won't do. A size may come as text, and GB is the largest unit, however big the
 * number.
 */
const sizes = [
  [0, "0 B"],
  [1_023, "1023 B"],
  [1_535, "2 KB"],
  ["3145728", "3 MB"],
  [1.25 * 1024 ** 3, "1.3 GB"],
  [5 * 1024 ** 4, "5120.0 GB"],
] as const;
test.each(sizes)("%s bytes are %s", (size, want) => expect(formatFileSize(size)).toBe(want));

// The second argument set to false drops the unit; the third set to false goes back to steps of
// 1024, where 1000 is still bytes.
test("a Mac counts in thousands, unless it is told not to", () => {
  on("mac");
  expect([formatFileSize(1_000), formatFileSize(1_000, true, false), formatFileSize(2_000, false)]).toEqual([
    "1 KB",
    "1000 B",
    "2",
  ]);
});

// A path that ends in a separator has no base name, and 7 is no text. In ".profile" the only dot
// comes first, so all after it is extension and nothing is left as the name.
test("names are taken apart", () => {
  expect(["C:\\a\\b.txt", "D:file", "/a/b/", 7].map(getFileBaseName)).toEqual(["b.txt", "file", "", ""]);
  expect(["a.tar.GZ", "name", ".profile"].map(getFileExt)).toEqual(["GZ", "", "profile"]);
  expect(["a.tar.gz", "name", ".profile"].map(getFileNameWithoutExt)).toEqual(["a.tar", "name", ""]);
});

// On linux only "/" separates, so "b\c" stays one folder; a file directly in the root gives the
// root alone, with no separator after it.
test("a place is told in the way of the machine, where a backslash may belong to a name", () => {
  expect([getRelativeDirPath("a/b\\c/d.txt", "空间"), getRelativeDirPath("d.txt", "空间")]).toEqual(["空间/a/b\\c", "空间"]);
  on("win", "win32");
  expect(getRelativeDirPath("a\\b\\c.txt", "空间")).toBe("空间\\a\\b");
});

test("kinds of files and their pictures", () => {
  // "mpeg" is listed as audio and as video, and the later class wins.
  expect(["Movie.MPEG", "a.constructor", "name"].map(getFileClassByName)).toEqual(["video", "other", "other"]);
  expect(getFileIconClass("名.PDF")).toBe("nb_file nb_file_pdf24");
  expect([isAudioFile("a.WAV"), isVideoFile("a.WAV"), isVideoFile("a.txt")]).toEqual([true, true, false]);
  expect(getDocIconClass(22, 48, { useLinkIcon: true })).toBe("nb_lettrio nb_lettrio_lettrio_lnk48");
  expect(getDocIconClass(20, 24, { useLinkIcon: true })).toBe("nb_lettrio nb_lettrio_word24");
  expect(getDocIconClass(22, 48, { useLinkIcon: true, withPlaceholder: true })).toContain("nb_lettrio_wordWithPlaceholder76");
});

test("a copy whose newer version may only be looked at says why it stays as it is, and no ring turns for it", () => {
  const role = { role: { type: 1, auth: 4 }, allow_operations: [] };
  const file = {
    type: 2,
    transformState: 0,
    transformSubState: 1,
    transmitErrorCode: 0,
    versionState: VersionState.Synced_OutOfDate,
  };
  // Without roleInfo the rights are unknown and the file counts as due for download; only a known
  // role that forbids it stops the ring.
  expect([hasProgress(file), hasProgress({ ...file, roleInfo: role })]).toEqual([true, false]);
  expect([getSyncClass({ ...file, roleInfo: role }), getSyncDesc({ ...file, roleInfo: role })]).toEqual([
    "nb_file nb_file_warn14",
    "当前权限无法下载",
  ]);
});

// The upload is finished in all three cases, so the version alone decides the badge.
test.each([
  { name: "is still to be noted as the copy here", versionState: VersionState.Not_Synced_Upload, badge: "sync" },
  { name: "is the copy here", versionState: VersionState.Synced_UpToDate, badge: "good" },
  { name: "has no copy here", versionState: VersionState.Not_Synced_Download, badge: "cloud" },
])("what has gone up and $name: $badge", ({ versionState, badge }) => {
  // The badge goes by the sub-state and the version; transformState is there for the type.
  const file = { type: 2, transformState: TransformState.Uploading, transformSubState: TransformSubState.UploadSuccess };
  expect(getSyncClass({ ...file, versionState })).toContain(badge);
});
