/*
 * Follows the directory from the download to the search, calling the program's managers from a
 * page as the interface would. The page collects the end events itself, then a colleague is added
 * on the server and must turn up without another sync being asked for.
 */
import { expect, test } from "vitest";
import { invokeFrom, startForTest } from "./nimbra";

test("a page has the company's directory downloaded, hears the end, and finds a new colleague by itself", async (context) => {
  const { control, mainWindow } = await startForTest(context);
  await mainWindow.locator("#commonSpaceItem0").waitFor();
  await mainWindow.evaluate(() => {
    const window = globalThis as any;
    // The listeners have to stand before the sync begins. The comparison below takes the list as a
    // whole, so an error or a second success before the first look would fail it.
    window.ends = [];
    for (const name of ["GETPARTY_SUCCESS", "GETPARTY_ERROR"]) window.desktop.on(name, () => window.ends.push(name));
  });
  expect((await invokeFrom(mainWindow, "LoginManager.checkContactTicket")).body).toBe(true);
  await invokeFrom(mainWindow, "PartyManager.syncAddressBook");
  await expect.poll(() => mainWindow.evaluate("ends")).toEqual(["GETPARTY_SUCCESS"]);
  const [root] = (await invokeFrom(mainWindow, "PartyManager.getDepartments", 0)).body;
  const vid = await control.addMember("欧阳新", [root!.departmentId]);
  // "阳新" is the end of "欧阳新", so the search must find parts of names.
  const search = async () => (await invokeFrom(mainWindow, "PartyManager.searchUsers", "阳新")).body;
  await expect.poll(search).toMatchObject([{ userId: vid, name: "欧阳新", departmentId: root!.departmentId }]);
  const members = await control.members();
  const departments = await control.departments();
  const all = departments.map(({ id }) => id);
  // Departments are asked for all at once but compared with the number of members: somebody in two
  // of them must count once.
  expect((await invokeFrom(mainWindow, "PartyManager.getUsersCount", all)).body).toBe(members.length);
});
