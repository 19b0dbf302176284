/*
 * Runs the whole shell against a scripted service, Halyx and desktop, and checks what comes out:
 * open pages, visible windows, stored preferences and calls to the service. Tests start a shell,
 * await its `started`, and then may drive it from three sides: the service asks, Halyx says
 * something, or the desktop acts. What the shell does on its own afterwards is polled for, as no
 * promise tells of its end.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { ProxySetting } from "@/common/contract/mainService";
import type { MemoryPage } from "@/desktop/memory/page";
import type { ShellModules } from "@/common/contract/shellModules";
import type { DesktopWindow } from "@/desktop/desktopWindow";
import { codePartition } from "@/main/lib/codePartition";
import { outsidePartition } from "@/main/lib/outsidePartition";
import { session, startScriptedShell, storedSession as stored, type ShellOptions } from "@/main/scriptedShell.fixture";
import { signIn } from "../../package.json";

/**
 * Belongs to the shell that `start` made last. A second call in one test would overwrite it and
 * leave the first shell running.
 */
let stop: (() => Promise<void>) | undefined;
afterEach(() => stop?.());

async function start(options?: ShellOptions) {
  const shell = await startScriptedShell(options);
  stop = () => shell.stop();
  return shell;
}

describe("the first sign-in", () => {
  test("follows Halyx, finishes the sign-in in order and opens the main window alone", async () => {
    const shell = await start({
      // The service finds no session and asks for the same sign-in.
      beforeReady: async (service) => {
        expect((await service.ask("hasInstanceLoginWindow")).result).toBe(false);
        // Not awaited, so the service gets ready without waiting for the sign-in to end. This
        // second request must join the one under way.
        void service.ask("openLoginWindow", { from: "onlyCallOnceInitLoginAccount" });
      },
    });
    await shell.started;
    await shell.desktop.settled();
    // Calls to other modules are left out. The exact list holds both order and number, so a
    // sign-in that ran twice would fail here.
    expect(shell.calls.filter((method) => /^(LoginManager|CorpManager)\./.test(method))).toEqual([
      "LoginManager.followHalyxLogin",
      "LoginManager.setLastTimeLoginInfo",
      "CorpManager.updateCorpLoginTime",
      "CorpManager.setCorpIdIntoCookie",
      "CorpManager.getCorpList",
    ]);
    expect(shell.pages()).toEqual(["index.html"]);
    expect(shell.desktop.windows.all()[0]?.isVisible()).toBe(true);
  });

  // Only the message differs between the refusals, so it alone decides which page explains them.
  const refusing = (reason: string): ShellOptions["service"] => ({
    "LoginManager.followHalyxLogin": () => {
      throw new Error(reason);
    },
  });
  // The first two rows fail at Halyx, told apart by `ret`; the others get past it and fail at the
  // service. An empty answer without an error must also count as a failure.
  const failures: ReadonlyArray<{ name: string; page: string } & ShellOptions> = [
    { name: "the drive is not opened", page: "loginOpenDisk", halyx: { halyx_getVid: { ret: -2 } } },
    { name: "Halyx has no member", page: "halyxGetVidFail", halyx: { halyx_getVid: { ret: -1 } } },
    { name: "the drive server refuses", page: "followHalyxLoginFail", service: refusing("refused") },
    { name: "the clock is years behind", page: "wrongClock", service: refusing("certificate is not yet valid") },
    { name: "the clock is years ahead", page: "certificateFail", service: refusing("certificate has expired") },
    {
      name: "the server gives no session",
      page: "followHalyxLoginFail",
      service: { "LoginManager.followHalyxLogin": () => ({}) },
    },
  ];
  test.each(failures)("says why when $name", async ({ page, ...options }) => {
    const shell = await start(options);
    await shell.started;
    expect(shell.pages()).toEqual([`login.html?from=${page}`]);
  });
});

test("without Halyx the start shows a code, and the build names the drive server", async () => {
  // ModeController takes a stored boolean before it looks at the build, so this makes the shell
  // sign in by itself whatever the build says.
  const shell = await start({ stored: { debugIsStandalongLogin: true } });
  await shell.started;
  expect(shell.pages()).toEqual(["standaloneLogin.html"]);
  const server = await shell.services[0]?.ask("halyx_getHalyxAdminServerConfig", true);
  expect(server?.result).toEqual(signIn.drive);
  // Not even the question about the server, which bears Halyx' name, may be passed on to it.
  expect(shell.halyx.received).toEqual([]);
});

test("a session that came by Halyx keeps to the server that Halyx names, also after a look at the code", async () => {
  const ofCompany = { ...signIn.drive, nimbra_admin_address: "drive.company.test" };
  // With no member at first, the start ends on a login page, and from there a scan can begin.
  const shell = await start({
    halyx: { halyx_getVid: { ret: -1 }, halyx_getHalyxAdminServerConfig: { ret: 0, data: ofCompany } },
  });
  await shell.started;
  const askServer = async () => (await shell.services[0]?.ask("halyx_getHalyxAdminServerConfig", true))?.result;
  const [page] = shell.desktop.windows.all().map((window) => window.page as MemoryPage);
  const controller = page?.bridge.getGlobal("mainProcessModule") as ShellModules;
  await controller.LoginWindowController.beginScan();
  // Beginning the scan is enough to make the build's server count, though nobody has scanned
  // anything yet.
  expect(await askServer()).toEqual(signIn.drive);
  // Answers are looked up when a question comes, so the next sign-in finds a member where the
  // first found none.
  shell.halyx.answers["halyx_getVid"] = { ret: 0, data: { corpId: "11", vid: "22", code: "c", vcode: "v" } };
  await controller.LoginWindowController.openLoginWindow();
  await expect.poll(shell.pages).toEqual(["index.html"]);
  // The sign-in by Halyx has ended the choice of the code; otherwise the build's server would
  // still be named here.
  expect(await askServer()).toEqual(ofCompany);
});

test("with a stored session the main window does not wait for the service", async () => {
  // This promise never resolves. If the main window waited for the service, `started` would not
  // settle and the test would time out.
  const shell = await start({ stored, beforeReady: () => new Promise(() => {}) });
  await shell.started;
  expect(shell.pages()).toEqual(["index.html"]);
});

test("a session that the service refuses is replaced: its window closes and the sign-in begins anew", async () => {
  const shell = await start({
    stored,
    beforeReady: async (service) => {
      // The stored session's window has to be open before it can be closed. `shellStarted` is
      // assigned further down, so this callback must not reach it before that line has run.
      await shellStarted;
      await service.ask("closeAllWindows");
      void service.ask("openLoginWindow", { from: "onlyCallOnceInitLoginAccount" });
    },
  });
  const shellStarted = shell.started;
  await shell.started;
  await vi.waitFor(() => expect(shell.pages()).toEqual(["index.html"]));
});

test("after a sign-out the reason is shown, and nobody is signed in again at once", async () => {
  const shell = await start({ stored });
  await shell.started;
  await shell.services[0]?.ask("afterLoginOutFromNodeServer", "beForcedQuit");
  expect(shell.pages()).toEqual(["login.html?from=beForcedQuit"]);
  // The list covers the whole run. A start with a stored session needs no followHalyxLogin either,
  // so a single one would betray a new sign-in.
  expect(shell.calls).not.toContain("LoginManager.followHalyxLogin");
});

test("a sign-out ends the sign-in that was still on its way", async () => {
  // The sign-out is sent from within the third of the five steps that the first test lists. It is
  // not awaited, so the step itself succeeds, and the sign-in would go on to the main window if
  // nothing ended it.
  const shell = await start({
    service: {
      "CorpManager.updateCorpLoginTime": () => void shell.services[0]?.ask("afterLoginOutFromNodeServer", "beForcedQuit"),
    },
  });
  await shell.started;
  await vi.waitFor(() => expect(shell.pages()).toEqual(["login.html?from=beForcedQuit"]));
});

test("closing the main window hides it, a second start shows it, quitting closes it and ends the service", async () => {
  const shell = await start({ stored });
  await shell.started;
  await shell.desktop.settled();
  const [window] = shell.desktop.windows.all();
  window?.close();
  // Hidden but not destroyed: the same window object must be there for the second start to show.
  expect([window?.isVisible(), window?.isDestroyed()]).toEqual([false, false]);
  shell.desktop.lock.startAgain();
  expect(window?.isVisible()).toBe(true);
  shell.desktop.app.quit();
  // The listeners for beforeQuit may take time, so the exit code is polled. Once it is there, the
  // window must be gone and the service stopped.
  await vi.waitFor(() => expect(shell.desktop.machine.exitCode).toBe(0));
  expect(window?.isDestroyed()).toBe(true);
  // One polite signal has to do; a second one or a SIGKILL would change the list.
  expect(shell.services[0]?.signals).toEqual(["SIGTERM"]);
});

test("a main window that is lost with the browser comes back, after a second time when the member wants it", async () => {
  const shell = await start({ stored });
  await shell.started;
  const main = "http://nimbra.localhost/index.html#/recent";
  await shell.desktop.windows.all()[0]?.page.load(main);
  // The first loss brings back the route that was open. The second gives the crash page with the
  // lost address after its #, and losing that page gives the same address again, not one nested in
  // another.
  for (const page of ["index.html#/recent", `crashed.html#${main}`, `crashed.html#${main}`]) {
    await shell.desktop.settled();
    const [window] = shell.desktop.windows.all() as DesktopWindow[];
    window?.emit("lost");
    window?.end();
    // Checked at once after the loss, so that the poll below can't be satisfied by the old window.
    expect(shell.pages()).toEqual([]);
    await expect.poll(shell.pages, { timeout: 10_000 }).toEqual([page]);
  }
});

test("a start at login shows nothing until the user starts the program", async () => {
  const shell = await start({ stored, isHidden: true });
  await shell.started;
  await shell.desktop.settled();
  expect(shell.desktop.windows.all()[0]?.isVisible()).toBe(false);
  // A second start without a link reaches `show` in listenToApp, which opens the main window,
  // hidden until now.
  shell.desktop.lock.startAgain();
  expect(shell.desktop.windows.all()[0]?.isVisible()).toBe(true);
});

test("a new session is sealed on the disk, kept for the service, and told to the windows", async () => {
  const shell = await start({ stored });
  await shell.started;
  // setCookie takes "NULL" for no ticket and keeps the field as it was, which is why vl_hxticket
  // is empty below.
  await shell.services[0]?.ask("setCookie", { ...session, vlHxticket: "NULL" });
  const file = readFileSync(join(shell.userData, "main_pref.json"), "utf8");
  // setCookie stores session values under their cookies' names and leaves out the names in
  // userFields. Searching for the values themselves finds a readable copy under either name.
  for (const secret of [session.vlSid, session.vlSkey, session.vlDataTicket, session.vlUinPwd])
    expect(file).not.toContain(secret);
  expect((await shell.services[0]?.ask("getAllCookie", {}))?.result).toMatchObject({
    nimbra_sid: "sid-1",
    vl_hxticket: "",
    corpId: "11",
  });
  const [window] = shell.desktop.windows.all();
  expect(window && shell.desktop.pageOf(window).sent.map(({ channel }) => channel)).toContain("cookieChanged");
  expect(shell.desktop.published.refreshed).toContain("mainProcessModule.loginAccount");
});

test("when the service dies it is started again, and pages are told", async () => {
  const shell = await start({ stored });
  await shell.started;
  // A first call shows that the service is at work, so what dies next is a running one.
  await vi.waitFor(() => expect(shell.calls).not.toEqual([]));
  // Node reports a process that a signal ended in this way: no exit code, but the signal's name.
  shell.services[0]?.die(null, "SIGKILL");
  await vi.waitFor(() => expect(shell.services).toHaveLength(2));
  const [window] = shell.desktop.windows.all();
  expect(window && shell.desktop.pageOf(window).sent.map(({ channel }) => channel)).toContain("node_svr_restart");
});

describe("Halyx has signed a member in", () => {
  const signedOut = ({ calls }: Awaited<ReturnType<typeof start>>): number =>
    calls.filter((method) => method === "LoginManager.forceToLoginPage").length;

  test("the same one changes nothing, another one has to sign in", async () => {
    const shell = await start({ stored, halyx: { halyx_getVid: { ret: 0, data: { vid: "22" } } } });
    await shell.started;
    const { received, answers } = shell.halyx;
    // Questions from the start are cut off by this count, so only those that follow the message
    // from Halyx are matched.
    const asked = received.length;
    shell.halyx.say("halyx_didLogin", {});
    // The last that is asked of Halyx then: what the other member brings about comes after all that this one could.
    await vi.waitFor(() => {
      const names = received.slice(asked).map(({ name }) => name);
      expect(names.join()).toMatch(/halyx_getVid\b.*halyx_getHalyxProxyConfig/);
    }, 10_000);
    answers["halyx_getVid"] = { ret: 0, data: { vid: "23" } };
    shell.halyx.say("halyx_didLogin", {});
    await vi.waitFor(() => expect(signedOut(shell)).toBeGreaterThan(0));
    // The count runs from the start of the shell: exactly one means that the first message, about
    // the same member, signed nobody out.
    expect([signedOut(shell), shell.pages()]).toEqual([1, ["index.html"]]);
  });

  test("one without a drive is told so", async () => {
    const shell = await start({ stored, halyx: { halyx_getVid: { ret: -2 } } });
    await shell.started;
    shell.halyx.say("halyx_didLogin", {});
    await vi.waitFor(() => expect(shell.pages()).toEqual(["login.html?from=loginOpenDisk"]));
    // The login page comes without the forced sign-out that another member brings about.
    expect(signedOut(shell)).toBe(0);
  });
});

test("Halyx' proxy goes to the service, and windows take the way that is set there", async () => {
  const data = { isSet: true, type: 2, ip: "halyx-proxy", port: 1080, account: "", password: "" };
  // Stands for the service's own store: the scripted update writes it and the scripted get reads
  // it.
  let kept: ProxySetting | undefined;
  const shell = await start({
    stored,
    halyx: { halyx_getHalyxProxyConfig: { ret: 0, data } },
    service: { "ProxySettingManager.update": (setting) => void (kept = setting), "ProxySettingManager.get": () => kept },
  });
  await shell.started;
  await shell.services[0]?.ask("halyx_getHalyxProxyConfig");
  // Halyx' form is translated on the way: isSet true becomes switch "on", type 2 becomes "socks",
  // and ip becomes host.
  await vi.waitFor(() => expect(kept).toMatchObject({ switch: "on", type: "socks", host: "halyx-proxy" }));
  const { sessions } = shell.desktop;
  // Any type but "http" gives a socks5 address, here with port 1080. Switched off, the rules must
  // become empty, or windows would stay on the old proxy.
  for (const [setting, rules] of [
    [kept, "socks5://halyx-proxy:1080"],
    [{ ...kept, switch: "off" }, ""],
  ] as const) {
    // Has to change before updateProxy is asked, because the shell then reads the setting anew
    // from the service.
    kept = setting as ProxySetting;
    await shell.services[0]?.ask("updateProxy");
    const used = [sessions.default, sessions.named(codePartition), sessions.named(outsidePartition)];
    expect(used.map(({ proxy }) => proxy.rules)).toEqual([rules, rules, rules]);
  }
});

test("when Halyx signs its member out, the session is given up and the program ends", async () => {
  const shell = await start({ stored });
  await shell.started;
  shell.halyx.say("halyx_didLogout", { data: { logout: true } });
  await vi.waitFor(() => expect(shell.desktop.machine.exitCode).toBe(0));
  // Looked at only after the exit, so a program that ended without giving up the session would
  // fail here.
  expect(shell.calls).toContain("LoginManager.clearLoginAccountInfo");
});

test("a window is not shown before there is something to see, whoever asks for it", async () => {
  let finish = (): void => {};
  // The promise runs its function at once, so `finish` is the real resolver before the shell
  // starts, and the page loads until the test calls it.
  const loaded = new Promise<void>((resolve) => (finish = resolve));
  const shell = await start({ stored, desktop: { pages: { load: () => loaded } } });
  await shell.started;
  // The second start asks for the main window while it is still loading, and must not reveal it.
  shell.desktop.lock.startAgain();
  const [window] = shell.desktop.windows.all();
  expect(window?.isVisible()).toBe(false);
  finish();
  await expect.poll(() => window?.isVisible()).toBe(true);
});

test("others may start the program by themselves only while the member sees a window of it", async () => {
  const shell = await start({ stored });
  await shell.started;
  // 0 stands for a visible window and 1 for a hidden one.
  await expect.poll(() => shell.preference.get("forbidAutoRun")).toBe(0);
  shell.desktop.windows.all()[0]?.close(); // which hides it
  await expect.poll(() => shell.preference.get("forbidAutoRun")).toBe(1);
});

test("a maximised main window comes back maximised, and returns to its old place", async () => {
  const place = { x: 30, y: 20, width: 1000, height: 700 };
  const shell = await start({ stored: { ...stored, mainWindowBounds: JSON.stringify(place) } });
  await shell.started;
  await shell.desktop.settled();
  shell.desktop.windows.all()[0]?.maximize();
  const kept = () => shell.preference.get<string>("mainWindowBounds");
  // The bounds from before maximising are kept and the state is noted beside them; the maximised
  // size would lose the old place.
  await expect.poll(async () => JSON.parse((await kept()) ?? "")).toEqual({ ...place, isMaximized: true });
  // Made without `start`, so that `stop` still ends the first shell; this one gets its own ending
  // below.
  const next = await startScriptedShell({ stored: { ...stored, mainWindowBounds: (await kept()) ?? "" } });
  onTestFinished(() => next.stop());
  await next.started;
  const [window] = next.desktop.windows.all();
  expect([window?.isMaximized(), window?.normalBounds()]).toEqual([true, place]);
});

test("the main window comes back where it was, unless the screen no longer shows that place", async () => {
  const shell = await start({ stored: { ...stored, mainWindowBounds: '{"x":900,"y":20,"width":1000,"height":700}' } });
  await shell.started;
  // The stored right edge would be at 900 + 1000 = 1900. Only x is moved, to 0; y and the size
  // stay.
  expect(shell.desktop.windows.all()[0]?.bounds()).toEqual({ x: 0, y: 20, width: 1000, height: 700 });
});

test("only listed functions of the shell can be called", async () => {
  const shell = await start({ stored });
  await shell.started;
  // Every plain object inherits toString, so a mere lookup by name would find it. The refusal
  // comes back as an `error` in the answer.
  expect((await shell.services[0]?.ask("toString"))?.error).toMatchObject({ message: expect.stringContaining("no function") });
});
