/*
 * Signs in by a code with a simulated phone, once without Halyx at all and once after signing out
 * of a program that was started with it. The control object decides who holds the phone and what
 * the server answers, so each change to it comes before the scan that shall meet it. Refusals are
 * read from the page, and a success is told by the main window that opens. At the end of the first
 * test the session's secrets, as the drive server saw them, are searched for in the output and the
 * logs.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { sessionCookies } from "@/common/wire/session";
import type { Control } from "../standins/control";
import { browserOf, invokeFrom, pageNamed, serviceOf, startForTest } from "./nimbra";

const codeIn = (page: Page): Locator => page.frameLocator("iframe").locator("#qrcode");
/** The click is the phone. */
const scan = (page: Page): Promise<void> => codeIn(page).click();
/**
 * The text may stand in several elements, and waiting on more than one would be an error, hence
 * the first.
 */
const says = (page: Page, text: string | RegExp): Promise<void> => page.getByText(text).first().waitFor();

async function signOut(mainWindow: Page): Promise<void> {
  // Listens before the call, or the window could close unnoticed and the wait would never end.
  const closed = mainWindow.waitForEvent("close");
  invokeFrom(mainWindow, "LoginManager.loginOut").catch(() => {}); // its window closes before the answer is there
  await closed;
}

/** Whatever opens a session, as the drive server has seen it. */
async function secretsOf(control: Control): Promise<string[]> {
  const seen = (await control.requests({ peer: "drive" })).flatMap(({ cookies }) => Object.entries(cookies));
  // Takes the session cookies by name, leaving out those that end in _uin.
  const open = seen.filter(([name]) => name in sessionCookies && !name.endsWith("_uin")).map(([, value]) => value);
  // Empty values must go, since an empty text is found in every log.
  return [...new Set(open)].filter(Boolean);
}

test("who has no Halyx signs in by a code, and reads what stands in the way", async (context) => {
  const nimbra = await startForTest(context, { firstPage: "standaloneLogin.html", args: ["--standalone"] });
  const { control, profile, mainWindow: signInPage } = nimbra;
  // The first and the third member; the check of the new name below relies on the same third
  // place.
  const [member, , person] = (await control.members()) as [{ vid: string }, unknown, { vid: string }];

  // The signs & and # have a meaning in addresses and markup, so they show whether the message
  // comes through whole. The page puts the number after it.
  await control.changePhone({ vid: person.vid, app: "talkora", refusal: { ret: -7, msg: "not you & #1" } });
  await scan(signInPage);
  await says(signInPage, "not you & #1 -7");

  await control.changePhone({ vid: "", refusal: { ret: 0, msg: "" } });
  await codeIn(signInPage).waitFor();
  // The page loads anew when its code expires. The wait is set up before that, and the scan must
  // come after it to meet the new code.
  const expired = signInPage.waitForEvent("load");
  await control.expireCodes();
  await expired;
  await scan(signInPage);
  await says(signInPage, /暂无加入任何企业|haven't joined/);
  await signInPage.locator(".nb_linkButton").click();

  await control.changePhone({ vid: person.vid });
  // Without a mobile number the newcomer is led through number, phone code, company and name.
  await control.changeMember(person.vid, { mobile: "", isInvited: true });
  await scan(signInPage);
  const field = signInPage.locator("input");
  await field.fill("13812345678");
  await signInPage.keyboard.press("Enter");
  // One input field serves for each of these steps, so the next page must be there before the
  // phone code is filled in.
  await says(signInPage, "+86 13812345678");
  await field.fill(await control.phoneCode("13812345678"));
  await signInPage.keyboard.press("Enter");
  const [company] = await control.companiesOf(person.vid);
  await signInPage.getByRole("button", { name: company?.name }).click();
  await field.fill("新来的");
  await signInPage.keyboard.press("Enter");

  await expect.poll(() => signInPage.isClosed()).toBe(true);
  // The main window belongs to another browser than the sign-in page, which is why cookies left in
  // the first one are checked separately.
  const browser = await browserOf(profile, "default");
  const mainWindow = await pageNamed(browser, "index.html");
  expect((await control.members())[2]?.name).toBe("新来的");
  const left = await Promise.all(nimbra.browser.contexts().map((one) => one.cookies()));
  expect(left.flat().filter(({ name }) => name in sessionCookies)).toEqual([]);
  const [space] = await control.spacesOf(person.vid);
  await says(mainWindow, space?.name ?? "");

  await signOut(mainWindow);
  const again = await pageNamed(nimbra.browser, "standaloneLogin.html");
  await control.changePhone({ vid: member.vid, app: "halyx" });
  await scan(again);
  const next = await pageNamed(browser, "index.html");
  expect((await invokeFrom(next, "loginAccount.getCorpInfo")).body.vid).toBe(member.vid);

  const secrets = await secretsOf(control);
  // Makes sure that there is something to search for, as an empty list would pass the last check.
  expect(secrets.length).toBeGreaterThan(4);
  const folder = join(profile, "NimbraLocalLog");
  const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  const logs = await Promise.all(files.map(({ parentPath, name }) => readFile(join(parentPath, name), "utf8")));
  expect(secrets.filter((secret) => [nimbra.output(), ...logs].some((text) => text.includes(secret)))).toEqual([]);
});

test("who can't start Halyx gets in by a code, but nobody else than its member while it runs", async (context) => {
  const { control, profile, browser, mainWindow } = await startForTest(context);
  const [, colleague] = await control.members();
  await signOut(mainWindow);
  const start = await pageNamed(browser, "login.html");
  await start.locator(".nb_linkButton").click();
  const signInPage = await pageNamed(await browserOf(profile), "standaloneLogin.html");
  await control.changePhone({ vid: colleague?.vid ?? "" });
  await scan(signInPage);
  // While Halyx runs, a code of somebody other than its member is refused; the same scan succeeds
  // below once Halyx has stopped.
  await says(signInPage, /帐号不一致|Different account/);

  await control.runHalyx(false);
  await scan(signInPage);
  const next = await pageNamed(browser, "index.html");
  // The body can be missing while no service answers, and the poll below then tries again.
  const member = async (): Promise<unknown> => (await invokeFrom(next, "loginAccount.getCorpInfo")).body?.vid;
  expect(await member()).toBe(colleague?.vid);

  process.kill(await serviceOf(profile), "SIGKILL"); // the next one can't ask Halyx, and the phone need not come again
  await expect.poll(member).toBe(colleague?.vid);
  // The same window has lived through the new start of the service; the member was not sent back
  // to the sign-in page.
  expect(next.isClosed()).toBe(false);
});
