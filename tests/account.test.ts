/*
 * Drives the whole application through its windows to check who is signed in, which companies and
 * spaces are shown, and what is still known after the service has been restarted. Each test starts
 * its own instance, takes the expected names from the control object, and compares them with what
 * a page shows or what CorpManager.getCorpList answers. A change of account is made in two steps:
 * changeHalyx sets the member, then halyx_didLogin announces it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { SpaceType } from "@/common/wire/spaces";
import { invokeFrom, pageNamed, serviceOf, startForTest } from "./nimbra";

test("a service that starts without the server knows who is signed in, the companies and the spaces", async (context) => {
  const { mainWindow, control, profile } = await startForTest(context);
  const [member] = await control.members();
  const [space] = await control.spacesOf(member?.vid ?? "");
  await mainWindow
    .getByText(space?.name ?? "", { exact: true })
    .first()
    .waitFor();
  // The drive is cut before the kill, so the service that comes up next has no server to ask.
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  const before = await serviceOf(profile);
  process.kill(before, "SIGKILL");
  // While serviceOf fails, the catch yields the old process id, so the poll goes on until a
  // different process is really there.
  await expect.poll(() => serviceOf(profile).catch(() => before)).not.toBe(before);

  await mainWindow.reload();
  await mainWindow
    .getByText(space?.name ?? "", { exact: true })
    .first()
    .waitFor();
  const { targetUser, targetCorpList } = (await invokeFrom(mainWindow, "CorpManager.getCorpList", false)).body;
  expect([targetUser?.nickname, targetCorpList.length]).toEqual([member?.name, 1]);
});

test("who changes the company in Halyx gets that company's drive, with a folder of its own", async (context) => {
  const { browser, control, profile } = await startForTest(context);
  const person = (await control.members())[2];
  const companies = await control.companiesOf(person?.vid ?? "");
  expect(companies).toHaveLength(2);
  for (const { vid, name } of companies) {
    await control.changeHalyx({ vid });
    await control.sendFromHalyx("halyx_didLogin", {});
    const spaces = (await control.spacesOf(vid)).filter(({ type }) => type === SpaceType.spaceNormal);
    for (const text of [name, spaces[0]?.name ?? ""]) {
      // The page is looked up anew at every poll, so a window that is replaced during the change
      // of company is not held on to.
      const count = async () => (await pageNamed(browser, "index.html")).getByText(text, { exact: true }).count();
      await expect.poll(count).toBeGreaterThan(0);
    }
    await expect.poll(() => existsSync(join(profile, "NimbraLocal", vid, name, spaces[0]?.name ?? ""))).toBe(true);
  }
});

test("after a sign-out the next member sees a drive of their own", async (context) => {
  const { mainWindow, browser, control } = await startForTest(context);
  const [member, colleague] = await control.members();
  const [before, after] = await Promise.all([member, colleague].map((one) => control.spacesOf(one?.vid ?? "")));
  await mainWindow
    .getByText(before?.[0]?.name ?? "", { exact: true })
    .first()
    .waitFor();
  // The wait begins before the sign-out is asked for, or a quick close would be missed.
  const closed = mainWindow.waitForEvent("close");
  invokeFrom(mainWindow, "LoginManager.loginOut").catch(() => {}); // its window closes before the answer is there
  await closed;
  const signInPage = await pageNamed(browser, "login.html");
  expect(new URL(signInPage.url()).searchParams.get("from")).toBe("loginOut");
  await expect.poll(() => mainWindow.isClosed()).toBe(true); // or it would be taken for the next one

  await control.changeHalyx({ vid: colleague?.vid });
  await control.sendFromHalyx("halyx_didLogin", {});
  const next = await pageNamed(browser, "index.html");
  await next
    .getByText(after?.[0]?.name ?? "", { exact: true })
    .first()
    .waitFor();
  // Names that both members' spaces share are left out: finding them on the page would not tell
  // whose drive it is.
  const theirs = new Set(after?.map(({ name }) => name));
  for (const { name } of before?.filter((space) => !theirs.has(space.name)) ?? [])
    expect(await next.getByText(name, { exact: true }).count(), name).toBe(0);
  const { targetUser } = (await invokeFrom(next, "CorpManager.getCorpList", true)).body;
  expect(targetUser?.nickname).toBe(colleague?.name);
});
