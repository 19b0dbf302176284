/*
 * Drives links through a scripted shell from outside, as a second start of the program, a start
 * argument or a request of a page, and checks what the main window's page is told. The service's
 * answer to the space check is replaced in each case that needs one, which lets a test hold it
 * back and so fix the order of events. Where nothing should happen, a test waits a while or until
 * the desktop has settled, then compares.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { openMainWindow, startScriptedShell, storedSession, type ShellOptions } from "@/main/scriptedShell.fixture";

/**
 * The four ids differ, so a mix-up between them shows in the message that the page gets.
 */
const space = "nimbra://public.action/openspace?corpid=11&spaceid=5&folderid=6&fileid=7";
const isValid = { isValid: true, message: "", showMessage: false };

async function open(options: ShellOptions = {}) {
  const shell = await openMainWindow(options);
  // Read anew at each call. Channels without "jump" or "Error" in their name are left out, so
  // other traffic to the page doesn't disturb the counts.
  const told = () => shell.desktop.pageOf(shell.window).sent.filter(({ channel }) => /jump|Error/.test(channel));
  return { ...shell, told, click: (link: string) => shell.desktop.lock.startAgain("--hidden", link) };
}

test("a link raises the main window and leads it to the space, once it is known to be one", async () => {
  const asked: unknown[] = [];
  // The comma expression notes the arguments and then answers isValid.
  const check = (...args: unknown[]) => (asked.push(args), isValid);
  const shell = await open({ service: { "RoomManager.checkCorpIdAndRoomIdIsValid": check } });
  shell.window.hide();
  shell.click(space);
  await vi.waitFor(() => expect(shell.told()).toHaveLength(1));
  expect(shell.told()[0]).toMatchObject({
    channel: "jumpToSpaceOrFileFromHalyx",
    args: [{ corpid: "11", topId: "5", id: "7", folderid: "6" }],
  });
  // The window was hidden before the click, so being visible proves that the link raised it. The
  // single entry shows that the space was checked once, with company 11 and space 5.
  expect([shell.window.isVisible(), asked]).toEqual([true, [["11", "5"]]]);
});

test("a link that a page of ours follows is obeyed in this run, and the system never sees it", async () => {
  const shell = await open({ service: { "RoomManager.checkCorpIdAndRoomIdIsValid": () => isValid } });
  await shell.service.ask("openSchemeUrl", space);
  await vi.waitFor(() => expect(shell.told()).toMatchObject([{ args: [{ topId: "5" }] }]));
  expect(shell.desktop.system.openedAddresses).toEqual([]);
});

test("a space that can't be opened is explained", async () => {
  const shell = await open({
    service: { "RoomManager.checkCorpIdAndRoomIdIsValid": () => ({ isValid: false, message: "不存在", showMessage: true }) },
  });
  shell.click(space);
  await vi.waitFor(() =>
    expect(shell.told()).toEqual([{ channel: "showErrorMessageFromMainProcess", args: ["打开空间失败", "不存在"] }]),
  );
});

test("a link for another member is not obeyed", async () => {
  const shell = await open();
  // Works because the signed-in member is not 23; with the same vid, or nobody signed in, the link
  // would be followed.
  shell.click(`${space}&vid=23`);
  await vi.waitFor(() => expect(shell.told()).toEqual([{ channel: "jumpToNimbraHomepageFromOtherAccount", args: [] }]));
  // The refusal comes before the space is looked up, so the service learns nothing of the link.
  expect(shell.calls).not.toContain("RoomManager.checkCorpIdAndRoomIdIsValid");
});

test.each([
  ["before anybody is signed in", "CorpManager.updateCorpLoginTime"],
  ["while the main window is still to come", "CorpManager.getCorpList"],
] as const)("of links that come %s, the last one is obeyed, once", async (_when, step) => {
  const spaces: string[] = [];
  let signIn = (): void => {};
  const shell = await startScriptedShell({
    args: [space],
    service: {
      // Holds the start at this step until the test calls signIn, which is the promise's own
      // resolve from here on.
      [step]: () => new Promise<void>((resolve) => void (signIn = resolve)),
      "RoomManager.checkCorpIdAndRoomIdIsValid": (_corpId, spaceId) => (spaces.push(spaceId), isValid),
    },
  });
  // Until the step has been called, signIn still does nothing, and calling it would leave the
  // start hanging.
  await vi.waitFor(() => expect(shell.calls).toContain(step));
  shell.desktop.lock.startAgain(space.replace("spaceid=5", "spaceid=8"));
  await shell.desktop.settled();
  signIn();
  await shell.started;
  await vi.waitFor(() => expect(shell.pages()).toEqual(["index.html"]));
  await sleep(100); // nothing tells that a link is not obeyed
  // Space 5 from the start argument gave way to space 8 before either was checked, so one check is
  // seen, not two.
  expect(spaces).toEqual(["8"]);
  await shell.stop();
});

test("a link whose space is checked longer than that of a later one does not lead the member away from it", async () => {
  let answerFirst = (_validity: object): void => {};
  const first = new Promise<object>((resolve) => void (answerFirst = resolve));
  // Space 5 waits for answerFirst while space 8 is answered at once, so the answers come in the
  // reverse order of the links.
  const shell = await open({
    args: [space],
    service: { "RoomManager.checkCorpIdAndRoomIdIsValid": (_corpId, spaceId) => (spaceId === "5" ? first : isValid) },
  });
  shell.click(space.replace("spaceid=5", "spaceid=8"));
  await vi.waitFor(() => expect(shell.told()).toHaveLength(1));
  // openSpace for 5 goes on now, finds that a later place was wanted, and returns without telling
  // the page.
  answerFirst(isValid);
  await sleep(100);
  expect(shell.told()).toMatchObject([{ args: [{ topId: "8" }] }]);
});

test("a start for a single file shows that file alone", async () => {
  // The link's file_id becomes the file's id and its store_id the fileId, 7 and 8 here; the
  // percent-encoded name has to arrive decoded.
  const link = "nimbra://public.action/openpreview?file_id=7&store_id=8&name=%E6%8A%A5%E5%91%8A.pdf";
  const shell = await open({ args: [link] });
  const shown = () => shell.desktop.windows.all().map((window) => [window.page.url().split("/").at(-1), window.isVisible()]);
  await vi.waitFor(() => expect(Object.fromEntries(shown())).toEqual({ "preview.html": true, "index.html": false }));
  const readStore = shell.desktop.pageOf(shell.window).bridge.getGlobal("getStatesyncStore") as () => string;
  const { state } = JSON.parse(readStore()) as { readonly state: { readonly file: object } };
  expect(state.file).toMatchObject({ curPreviewFrom: "halyx", curPreviewFile: { id: "7", fileId: "8", name: "报告.pdf" } });
});

/**
 * Each is turned down for another reason. "constructor" is a name that plain objects inherit, so a
 * careless lookup of actions would find something; the third lacks a space id, and the last has a
 * scheme that isDriveLink rejects.
 */
const harmless = [
  "nimbra://public.action/getlogininfo",
  "nimbra://public.action/constructor",
  "nimbra://public.action/openspace?corpid=11",
  "lettrio://public.action/openhomepage",
];
test.each(harmless)("%s opens and tells nothing", async (link) => {
  const shell = await open({ stored: storedSession });
  const { sent } = shell.desktop.pageOf(shell.window);
  // Lengths are compared before and after, since the page has already been sent messages during
  // its start.
  const before = [sent.length, shell.pages().length];
  shell.window.hide();
  shell.click(link);
  await shell.desktop.settled();
  expect([sent.length, shell.pages().length, shell.window.isVisible()]).toEqual([...before, false]);
});
