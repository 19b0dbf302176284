/*
 * Speaks to a scripted shell as Halyx would and checks three kinds of result: what Halyx gets
 * back, what the windows are sent, and which service calls were made. Tests that begin signed in
 * use `open`; the others start the shell with a `halyx_getVid` that fails, and change that answer
 * when a member is to appear. Handling is asynchronous, so results are polled for, and absence is
 * checked only after the shell has settled.
 */
import { expect, test, vi } from "vitest";
import { openMainWindow, startScriptedShell, type ShellOptions } from "@/main/scriptedShell.fixture";

async function open(options: ShellOptions = {}) {
  const shell = await openMainWindow(options);
  // Looks at the main window alone and keeps whole messages, so that the tests can compare `args`.
  const told = (channel: string) => shell.desktop.pageOf(shell.window).sent.filter((message) => message.channel === channel);
  const received = (name: string) => shell.halyx.received.filter((message) => message.name === name).map(({ record }) => record);
  return { ...shell, told, received };
}

test("Halyx gets the session when it asks for it, enciphered whatever way it has asked", async () => {
  const shell = await open();
  // The `ac_id` becomes part of the answer's name, hence "nimbra_getLoginInfo-x1" below. The
  // request says 0 for `is_encrypted` and the answer must still say 1.
  shell.halyx.say("nimbra_getLoginInfo", { ac_id: "x1", is_encrypted: 0, needAutoLogin: true });
  await vi.waitFor(() => expect(shell.received("nimbra_getLoginInfo-x1")).toHaveLength(1));
  const data = { corpId: "11", vid: "22", vlSid: "sid-0", vlUin: "7001", vlSkey: "skey-0", vlHxticket: "", vlUinPwd: "" };
  expect(shell.received("nimbra_getLoginInfo-x1")).toEqual([{ is_encrypted: 1, message: "ok", ret: 0, data }]);
  expect(shell.calls).toContain("LoginManager.silentLogin");
});

test("nobody's session is told while nobody is signed in", async () => {
  const shell = await startScriptedShell({ halyx: { halyx_getVid: { ret: -1 } } });
  await shell.started;
  shell.halyx.say("nimbra_getLoginInfo", { ac_id: "x1" });
  const answer = await vi.waitUntil(() => shell.halyx.received.find(({ name }) => name === "nimbra_getLoginInfo-x1"));
  // The request names no `is_encrypted`, so the 1 is the default that answers take.
  expect(answer.record).toEqual({ is_encrypted: 1, message: "error: nimbra did not login", ret: -1000 });
  await shell.stop();
});

test("Halyx brings the drive to the screen and hears of it; of a face that this build lacks it hears nothing", async () => {
  const shell = await open({ isHidden: true });
  shell.halyx.say("halyx_openmain", { data: { target: "calendar" } });
  // That nothing happened can be told only once the message has been dealt with.
  await shell.desktop.settled();
  expect([shell.window.isVisible(), shell.received("halyx_openmain")]).toEqual([false, []]);
  shell.halyx.say("halyx_openmain", { data: { target: "nimbra" } });
  await vi.waitFor(() => expect(shell.received("halyx_openmain")).toMatchObject([{ msg: "ok", target: "nimbra" }]));
  expect(shell.window.isVisible()).toBe(true);
});

test("Halyx leads to a space, and its links are obeyed only with the scheme that belongs to the message", async () => {
  const shell = await open({
    service: { "RoomManager.checkCorpIdAndRoomIdIsValid": () => ({ isValid: true, message: "", showMessage: false }) },
  });
  // The number 11 has to arrive as the text "11", and the ids that are missing as empty texts.
  shell.halyx.say("halyx_openSpace", { data: { corpId: 11, spaceId: "5" } });
  await vi.waitFor(() =>
    expect(shell.told("jumpToSpaceOrFileFromHalyx")).toMatchObject([
      { args: [{ corpid: "11", topId: "5", id: "", folderid: "" }] },
    ]),
  );
  // The link with the right scheme comes last, so that one obeyed wrongly before it would count as
  // well.
  for (const schema of ["lettrio://x/createlettrio", undefined, "nimbra://x/createlettrio"])
    shell.halyx.say("halyx_openpreview", { data: { schema } });
  await vi.waitFor(() => expect(shell.told("create_lettrio")).toHaveLength(1));
});

test("a space that Halyx opens before the sign-in waits for it", async () => {
  const shell = await startScriptedShell({
    halyx: { halyx_getVid: { ret: -1 } },
    service: {
      "RoomManager.checkCorpIdAndRoomIdIsValid": () => {
        // The room counts as valid only after the sign-in has been called for, so a jump tried too
        // early would be refused.
        const isValid = shell.calls.includes("LoginManager.followHalyxLogin");
        return { isValid, message: "", showMessage: false };
      },
    },
  });
  await shell.started;
  shell.halyx.say("halyx_openSpace", { data: { corpId: 11, spaceId: "5" } });
  // The answer changes before `halyx_didLogin` is said, because that message makes the shell ask
  // for the member at once.
  shell.halyx.answers["halyx_getVid"] = { ret: 0, data: { corpId: "11", vid: "22", code: "c", vcode: "v" } };
  shell.halyx.say("halyx_didLogin", {});
  // Searches all windows, since the jump goes to one that opens after the sign-in.
  const sent = () => shell.desktop.windows.all().flatMap((window) => shell.desktop.pageOf(window).sent);
  const jumps = () => sent().filter(({ channel }) => channel === "jumpToSpaceOrFileFromHalyx");
  await expect.poll(jumps).toMatchObject([{ args: [{ corpid: "11", topId: "5" }] }]);
  await shell.stop();
});

test("after a start at login the sign-in stays away, also when Halyx comes up and has no member", async () => {
  const shell = await startScriptedShell({ isHidden: true, halyx: { halyx_getVid: { ret: -1 } } });
  await shell.started;
  await shell.desktop.settled();
  // Kept for comparison: a larger number later shows that the shell has asked Halyx again once the
  // link is up.
  const asked = shell.halyx.received.length;
  shell.halyx.say("link", true);
  const [window] = shell.desktop.windows.all();
  const page = window && shell.desktop.pageOf(window);
  // The second load is the sign-in being tried again in the same window, which has to stay hidden.
  await expect.poll(() => [shell.halyx.received.length > asked, page?.loads.length]).toEqual([true, 2]);
  await shell.desktop.settled();
  expect(window?.isVisible()).toBe(false);
  await shell.stop();
});

test("another language in Halyx reaches open windows, later ones, servers, and whoever asks", async () => {
  const shell = await open({ halyx: { halyx_getHalyxLangConfig: { ret: 0, data: { type: 1 } } } });
  expect((await shell.service?.ask("halyx_getHalyxLangConfig"))?.result).toBe("zh-CN");
  shell.halyx.say("halyx_updateHalyxLangConfig", { data: { type: 3 } });
  await vi.waitFor(() => expect(shell.told("UpdateHalyxLangConfig")).toMatchObject([{ args: ["en"] }]));
  expect((await shell.service?.ask("halyx_getHalyxLangConfig"))?.result).toBe("en");
  // Servers learn the language from the user agent.
  await expect.poll(() => shell.desktop.sessions.default.userAgent()).toContain("Language/en");
});

test("what is no record does no harm, and relayed messages reach the windows", async () => {
  const shell = await open();
  // Each null is treated as an empty record. The message after them must still get through, which
  // shows that the listeners go on working.
  for (const name of ["halyx_openmain", "halyx_openSpace", "halyx_opendocs", "nimbra_getLoginInfo"]) shell.halyx.say(name, null);
  shell.halyx.say("halyx_unreadCountChange", { data: { count: 2 } });
  await vi.waitFor(() => expect(shell.told("halyx_unreadCountChange")).toMatchObject([{ args: [{ data: { count: 2 } }] }]));
});

test("a Halyx that starts after the program is followed without a button", async () => {
  const shell = await startScriptedShell({ halyx: { halyx_getVid: { ret: -1 } } });
  await shell.started;
  expect(shell.pages()).toEqual(["login.html?from=halyxGetVidFail"]);
  shell.halyx.answers["halyx_getVid"] = { ret: 0, data: { corpId: "11", vid: "22", code: "c", vcode: "v" } };
  shell.halyx.say("link", true);
  shell.halyx.say("halyx_didLogin", {});
  await vi.waitFor(() => expect(shell.pages()).toEqual(["index.html"]));
  // The link coming up and `halyx_didLogin` can each lead to the sign-in, yet the member may be
  // signed in only once.
  expect(shell.calls.filter((method) => method === "LoginManager.followHalyxLogin")).toHaveLength(1);
  await shell.stop();
});
