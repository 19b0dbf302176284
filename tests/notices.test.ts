/*
 * Follows a colleague's change on its way into a running app: the page's event list gains the
 * space id, and the local listing then names the new file. The second part covers a break. A file
 * written into the local folder goes up, the connection is cut, the colleague stores a newer
 * version, and the file on disk must end up with the colleague's words. Both parts read the page's
 * own list of events, which is emptied between them.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { invokeFrom, startForTest } from "./nimbra";

test("a colleague's file reaches open windows and the local store, also after a break", async (context) => {
  const { mainWindow, control, profile } = await startForTest(context);
  await mainWindow.evaluate(() => {
    const around = globalThis as any;
    // An entry is the space id that came with the event, or the channel's name where none came, so
    // one list shows notices and connections in their order.
    around.heard = [];
    for (const channel of ["receiveNoticeInfo", "nimbra_ws_connected"])
      around.desktop.on(channel, (_from: unknown, spaceId?: string) => around.heard.push(spaceId ?? channel));
  });
  const heard = () => mainWindow.evaluate<string[]>("heard");
  const [member, colleague] = await control.members();
  const spaceId = await control.addSpace(colleague?.vid ?? "", "项目");
  await expect.poll(heard).toEqual([spaceId]);
  await invokeFrom(mainWindow, "RoomManager.getRoomListExceptTrashRoom", {}, false);
  const [company] = await control.companiesOf(member?.vid ?? "");
  await invokeFrom(mainWindow, "FileListFetcher.listFilesInDir", company?.id ?? "", spaceId, spaceId);

  const namesHere = async () => {
    const { body } = await invokeFrom(mainWindow, "FileListFetcher.listFileInDirByOrderTypeInLocalDB", spaceId, spaceId);
    return body?.fileList.map(({ name }) => name);
  };
  await control.addFile(colleague?.vid ?? "", spaceId, "报告.txt");
  await expect.poll(heard).toEqual([spaceId, spaceId]);
  await expect.poll(namesHere).toEqual(["报告.txt"]);

  const places = await readdir(join(profile, "NimbraLocal"), { recursive: true });
  const plan = join(profile, "NimbraLocal", places.find((place) => basename(place) === "项目") ?? "", "plan.txt");
  // Emptied before the write, so the single entry expected below does not mix with the two notices
  // from before.
  await mainWindow.evaluate("heard = []");
  await writeFile(plan, "mine");
  const findPlan = async () =>
    (await control.filesOf(colleague?.vid ?? "", spaceId)).find(({ name }) => name === "plan.txt")?.id ?? "";
  await expect.poll(findPlan).not.toBe("");
  await expect.poll(heard).toEqual([spaceId]); // and so listed: whatever happens from now on is news

  await mainWindow.getByText("项目", { exact: true }).click(); // other spaces follow within a minute
  await control.breakNotices("cut");
  await control.putVersion(colleague?.vid ?? "", await findPlan(), Buffer.from("theirs"));
  // The cut is over once the channel's own name turns up, and no further change is made after it:
  // the newer version has to be fetched for what was missed.
  await expect.poll(heard).toContain("nimbra_ws_connected");
  await expect.poll(() => readFile(plan, "utf8")).toBe("theirs");
});
