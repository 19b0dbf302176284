/*
 * Checks PreviewManager against a test server and real folders: pages that the server makes, pages
 * opened by a password, pictures, and the limits at which old ones are removed. The pages live in
 * a temporary folder of this run, the pictures in the member's drive. Both folders and the manager
 * are shared, so files left by one test are still there for the next.
 */
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir, userInfo } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { DriveResult } from "@/common/wire/results";
import { diskpreview } from "@/node/model/logic_model/diskpreview";
import { PreviewManager } from "@/node/service/preview/PreviewManager";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

let member: TestMember;
let spaceId: string;
let previews: PreviewManager;
let folder: string;

beforeAll(async () => {
  member = await openTestMember();
  folder = mkdtempSync(join(tmpdir(), "previews-"));
  vi.stubEnv("TMPDIR", folder); // other sign-ins on this machine clean the usual folder
  spaceId = await member.control.addSpace(member.colleague, "共享");
  previews = new PreviewManager(member.signIn, member.local.disk, async () => member.server);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
  await member.close();
});

/**
 * Pages are named by the version, and addFile only tells the file's id, so the store id is asked
 * from the server.
 */
async function addFile(name: string) {
  const fileId = await member.control.addFile(member.colleague, spaceId, name);
  const { store_id: storeId } = await member.FileListFetcher.fetchFileInfoFromServer(fileId);
  return { fileId, storeId };
}

test("the server makes the page of a version once", async () => {
  const content = await addFile("计划 <1>.docx");
  const page = fileURLToPath(await previews.preview(content));
  expect(readFileSync(page, "utf8")).toContain("<h1>计划 &#60;1&#62;.docx</h1>"); // it has no bytes to read
  // The file id is wrong on purpose. The page is found on disk by the hash of its store id, so the
  // server isn't asked again.
  expect(await previews.preview({ ...content, fileId: "of nobody" })).toContain(previews.getPreviewFileStoreId(content.storeId));
  // A draft carries the same hash in its name, so a count of one also shows that none was left
  // behind.
  expect(
    readdirSync(dirname(page)).filter((name) => name.includes(previews.getPreviewFileStoreId(content.storeId))),
  ).toHaveLength(1);
});

test("what the server makes no page of leaves none behind, and a refusal keeps its code", async () => {
  const content = await addFile("program.exe");
  expect(await previews.preview(content)).toBe("");
  expect(readdirSync(await previews.getLocalHtmlPath()).join()).not.toContain(previews.getPreviewFileStoreId(content.storeId));
  await expect(previews.preview({ fileId: "of nobody", storeId: "unknown" })).rejects.toMatchObject({ ret: expect.any(Number) });
});

test("a page that a password has opened is kept for nobody, neither after a look nor after a crash", async () => {
  const content = await addFile("工资.xlsx");
  await member.control.changePreview(content.fileId, { password: "1 &+" });
  await expect(previews.preview({ ...content, password: "2" })).rejects.toMatchObject({ ret: DriveResult.needsPassword });
  // Each look with a password gets a page with a random name, so the same file yields two.
  const [seen, left] = [
    await previews.preview({ ...content, password: "1 &+" }),
    await previews.preview({ ...content, password: "1 &+" }),
  ];
  expect(readFileSync(fileURLToPath(seen), "utf8")).toContain("工资.xlsx");
  await previews.forgetPage(seen);
  const kept = () => [seen, left].map((address) => existsSync(fileURLToPath(address)));
  await previews.removeOldPages();
  // The first page was forgotten. The second is still in this manager's set of opened pages, which
  // spares it from the cleaning.
  expect(kept()).toEqual([false, true]); // its window may be about to show it
  // A new manager stands for the next run: its set is empty, so the prefix of the name is enough
  // to have the page removed.
  await new PreviewManager(member.signIn, member.local.disk, async () => member.server).removeOldPages();
  expect(kept()).toEqual([false, false]);
  // No page was stored under the version's own name, so without a password the server is asked and
  // refuses again.
  await expect(previews.preview(content)).rejects.toMatchObject({ ret: DriveResult.needsPassword });
});

test("a page that is still being made is named at the drive server, and at no other one", async () => {
  const content = await addFile("大.pptx");
  await member.control.changePreview(content.fileId, { conversions: 1 });
  await expect(previews.preview(content)).rejects.toMatchObject({ ret: DriveResult.converting });
  const { url = "" } = await previews.convert(content);
  expect(url.startsWith(`${member.server.url}/cgi-bin/disk/viewfile?key=`)).toBe(true);
  const elsewhere = new PreviewManager(member.signIn, member.local.disk, async () => ({
    ...member.server,
    url: "https://drive.test",
  }));
  // Replaces a single reply. Its origin differs from that of the manager's server, and the error
  // names the foreign origin.
  vi.spyOn(diskpreview, "convert").mockResolvedValueOnce({ url: "https://evil.test/" } as never);
  await expect(elsewhere.convert(content)).rejects.toThrow("evil.test");
});

test("the oldest pages go when all together take more than 500 MiB", async () => {
  const pages = await previews.getLocalHtmlPath();
  const names = ["preview_old.html", "preview_new.html"].map((name) => join(pages, name));
  // The index serves as the time: the old page gets 1e9 seconds and the new one a second more.
  // truncateSync sets the size without writing the content.
  names.forEach((path, age) => {
    writeFileSync(path, "");
    truncateSync(path, 300 * 1024 ** 2);
    utimesSync(path, 1e9 + age, 1e9 + age);
  });
  // Pages are counted from the newest: 500 - 300 leaves 200 MiB for the new page, then 200 - 300
  // is below zero and the old one goes. The small pages of earlier tests don't change this.
  await previews.removeOldPages();
  expect(names.map((path) => existsSync(path))).toEqual([false, true]);
});

test.runIf(userInfo().uid === 0)("pages are neither kept in nor shown from a folder of another user", async () => {
  // The two candidates in the order they are tried; only root can give them to another user, hence
  // the condition of the test.
  const [usual, beside] = [".previewTmp", ".previewTmp-0"].map((name) => join(folder, name)) as [string, string];
  // Runs even when an expectation fails, so the usual folder belongs to this user again
  // afterwards.
  onTestFinished(() => chownSync(usual, 0, 0));
  mkdirSync(usual, { recursive: true });
  chownSync(usual, 1, 1);
  expect(await previews.getLocalHtmlPath()).toBe(beside);
  chownSync(beside, 1, 1);
  // Now both folders have a foreign owner, so the loop finds none and throws before a page is
  // written.
  await expect(previews.preview(await addFile("a.docx"))).rejects.toThrow("belongs to somebody else");
});

test("a picture is found by the name that the server gave it, and nothing outside their folder", async () => {
  const folder = await previews.getLocalImagePath();
  expect(await previews.getDownloadImagePath("i.1", "a/b.png")).toBe("");
  writeFileSync(join(folder, "i.1a_b.png"), "picture");
  expect(await previews.getDownloadImagePath("i.1", "a/b.png")).toBe(join(folder, "i.1a_b.png"));
  // With this folder in place, "i.1" followed by "/../../secret" would lead to the file above the
  // picture folder. The slashes become underscores, as in i.1a_b.png, so it is just a name that
  // doesn't exist.
  mkdirSync(join(folder, "i.1"));
  writeFileSync(join(folder, "../secret"), "");
  expect(await previews.getDownloadImagePath("i.1", "/../../secret")).toBe("");
});

test("no folder for pictures stands in the way of a drive folder that comes back", async () => {
  const { disk } = member.local;
  const root = disk.getDriveRoot();
  disk.root.hold(await disk.root.identify());
  renameSync(root, `${root}-away`);
  // ensureDownloadTempDir has to fail here, which skips the recursive mkdir that would create the
  // root anew. The failure is logged and the picture counts as not found.
  expect(await previews.getDownloadImagePath("i.1", "a.png")).toBe("");
  expect(existsSync(root)).toBe(false);
  // Put back because the next test keeps its pictures in the drive folder.
  renameSync(`${root}-away`, root);
});

test("large pictures go when all together take more than 1,000 MiB", async () => {
  const folder = await previews.getLocalImagePath();
  const addSparse = (name: string, mebibytes: number): void => {
    writeFileSync(join(folder, name), "");
    truncateSync(join(folder, name), mebibytes * 1024 ** 2);
  };
  addSparse("large", 900);
  addSparse("small", 5);
  // 900 + 5 MiB is within the limit, so even the large picture stays.
  await previews.removeLocalImage();
  expect(existsSync(join(folder, "large"))).toBe(true);
  addSparse("larger", 200);
  await previews.removeLocalImage();
  // With 200 MiB more the sum is 1,105, and every picture above 5 MiB goes, not just enough of
  // them. The small one has exactly 5 MiB, which is not above it.
  expect(["large", "larger", "small"].map((name) => existsSync(join(folder, name)))).toEqual([false, false, true]);
});
