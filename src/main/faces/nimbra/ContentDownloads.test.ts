/*
 * Runs the downloads of single file contents through the modules that a page sees, against
 * scripted service answers. Downloads are ended by hand through the session, and the tests check
 * what the member is told, what is recorded and where a file goes.
 */
import { expect, test, vi } from "vitest";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { storageOrigin } from "@/common/packageFacts";
import { openMainWindow } from "@/main/scriptedShell.fixture";

const server = "https://drive.company.example:8443";

async function openPage(getLocalImagePath = () => "/cache/images") {
  const recorded: unknown[][] = [];
  const shell = await openMainWindow({
    service: {
      "windowManager.getHistoryDownloadItem": ({ id }) => {
        if (id === "gone") throw new Error("no such file");
        // The storage origin has to give way to `server`, and the old fname to the member's name,
        // while "a+b" has to survive as it is.
        return { url: `${storageOrigin}/storage/s1?k=a+b&fname=old%20name`, cookie_name: "ticket", cookie_value: "t1" };
      },
      "RestManager.getAdminServerConfigBashUrl": () => server,
      "RecentFileManager.recordOperation": (...args) => void recorded.push(args),
      "PreviewManager.getLocalImagePath": getLocalImagePath,
    },
  });
  const { bridge } = shell.desktop.pageOf(shell.window);
  const modules = bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  return { ...shell, modules, recorded, session: shell.desktop.sessions.default };
}

test("an earlier version is saved under its name, whatever is in it, and each download is recorded once or told to have failed", async () => {
  const { desktop, window, modules, recorded, session } = await openPage();
  const told: string[] = [];
  desktop.pageOf(window).bridge.on("showErrorMessageFromMainProcess", (_event: object, title: string) => void told.push(title));
  const name = "计划 & #1?.docx";
  const file = { id: "f1", name, fileId: "s1" };
  const { downloadHistoryFile } = modules.HistoryFileDownloader;
  await downloadHistoryFile({ ...file, id: "gone" });
  // All three have one address, so their plans queue under it and are taken up in the order of the
  // downloads.
  for (let n = 0; n < 3; n += 1) await downloadHistoryFile(file);
  const [first, second, third] = session.downloads;
  const { origin, pathname, searchParams } = new URL(first?.url ?? "");
  expect([origin, pathname]).toEqual([server, "/storage/s1"]);
  expect([...searchParams]).toEqual([
    ["k", "a b"],
    ["fname", name],
    ["decrypt", "1"],
    ["filename", name],
    ["fileid", "f1"],
  ]);
  expect(await session.cookies.get({ url: first!.url })).toMatchObject([{ name: "ticket", value: "t1" }]);

  first?.end("completed");
  second?.end("interrupted");
  third?.end("completed");
  session.startDownload(`${server}/other`).end("completed");
  // First and third are recorded; the one on "/other" has no plan and leaves no trace.
  await vi.waitFor(() => expect(recorded).toEqual(Array(2).fill(["f1", 9, "s1"])));
  expect(told).toEqual(Array(2).fill("下载失败")); // the one that the server refuses, and the one that breaks off
  // Without a savePath in the plan none is set, which leaves the choice of the place to the
  // member.
  expect(first?.savePath).toBe("");
});

test("a picture for the preview lies where the preview looks for it, and one that is left for the next is given up", async () => {
  const { modules, session } = await openPage();
  const { downloadImage } = modules.PreviewImageDownloader;
  expect(await downloadImage({ id: "f1", name: "a.png", fileId: "s1" })).toBe(""); // there is no preview
  await modules.windowManager.getOrOpenWindow({ url: "preview.html" });
  const answers: unknown[] = [];
  for (const fileId of ["s1", "s2"]) {
    void downloadImage({ id: "f1", name: "/../../../home/a.png", fileId }).then((path) => answers.push(path));
    // Waiting here lets the download of s1 begin before s2 is asked for, so giving it up has to
    // cancel a running download.
    await vi.waitFor(() => expect(session.downloads.at(-1)?.savePath).toContain(fileId)); // no version is shown as another
  }
  await vi.waitFor(() => expect(answers).toEqual([""]));
  session.downloads.at(-1)?.end("completed");
  // Slashes of the name have become "_", so the file lies in the folder itself; s2 in front keeps
  // versions apart.
  await vi.waitFor(() => expect(answers).toEqual(["", "/cache/images/s2_.._.._.._home_a.png"]));
});

test("no member is asked where a picture for the preview should go", async () => {
  const { modules, session } = await openPage(() => "");
  await modules.windowManager.getOrOpenWindow({ url: "preview.html" });
  await modules.PreviewImageDownloader.downloadImage({ id: "f1", name: "a.png", fileId: "s1" });
  // Without a folder `fetchImage` throws before it calls `start`; a download with no savePath
  // would ask the member.
  expect(session.downloads).toEqual([]);
});
