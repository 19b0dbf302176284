/*
 * Mounts the settings in a test page with a scripted shell and service, presses buttons by their
 * label, and checks the page's text and the calls that went out. One table of cases runs the
 * change of the drive's folder through refusal, failure and success; the other tests cover the
 * start and language settings, signing out, and the dialogs that `useSettings` opens on events.
 * Buttons live in the whole `document`, so lookups are not bound to one component.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { defineComponent, h } from "vue";
import { pageChannels } from "@/common/constants/pageChannels";
import { MsgType } from "@/common/ipc/MsgType";
import SettingsDialog from "@/renderer/pages/index/settings/SettingsDialog.vue";
import { useSettings } from "@/renderer/pages/index/settings/useSettings";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const press = async (name: string): Promise<void> => {
  // Takes the last match in document order: "退出登录" stands on the page and again in its
  // confirmation, and the second press has to reach the later one.
  const button = [...document.querySelectorAll("button")].filter(({ textContent }) => textContent.trim() === name).at(-1);
  if (!button) throw new Error(`no button "${name}"`);
  button.click();
  await flushPromises();
};

const open = (service: FakeService) =>
  openTestPage(() => h(SettingsDialog), {
    shell: {
      modules: {
        loginAccount: { vid: "5", corpId: "8", rootDirectory: "/home/a/NimbraLocal" },
        settingController: { getAutoLogin: async () => true, getLanguage: async () => "en", getChosenLanguage: async () => "en" },
      },
      answers: { [pageChannels.MSG_TRANSMIT_OPEN_DIALOG]: () => [{ path: "/mnt" }] },
    },
    service,
  });

const places = [
  {
    name: "is refused",
    answer: () => ({ ret: -1001, message: "因系统权限限制，该文件夹不可设为存储位置，请选择其他文件夹。" }),
    confirmed: false,
    says: "因系统权限限制",
    shows: "/home/a/NimbraLocal",
  },
  {
    name: "fails on the way",
    // The service is asked twice: with `false` it only names the next folder, with `true` it
    // moves. Failing on the second call alone lets the confirmation appear first.
    answer: (doMigrate: boolean) => {
      if (doMigrate) throw new Error("fail to migreate");
      return { ret: 0, nextStorageLocation: "/mnt/NimbraLocal" };
    },
    confirmed: true,
    says: "所有文件仍在原来的位置",
    shows: "/home/a/NimbraLocal",
  },
  {
    name: "works",
    answer: () => ({ ret: 0, nextStorageLocation: "/mnt/NimbraLocal" }),
    confirmed: true,
    says: "",
    shows: "/mnt/NimbraLocal",
  },
];
test.each(places)("another place for the drive $name", async ({ answer, confirmed, says, shows }) => {
  // A call that leaves the second argument out counts as the move itself.
  await open((method, [, doMigrate = true]) =>
    method === "UserSettingManager.updateStorageLocation" ? answer(Boolean(doMigrate)) : undefined,
  );
  await press("更改");
  if (confirmed) await press("更改并移动");
  expect(document.body.textContent).toContain(says);
  expect(document.querySelector(".nb_settings_path")?.textContent).toContain(shows);
});

test("a system that can't start the program shows no switch for it, and another language waits for a restart", async () => {
  const { bridge } = await open((method) => {
    if (method === "UserSettingManager.autoLaunchEnabled") throw new Error("ERROR_NOT_SUPPORT_Linux");
  });
  expect(document.querySelectorAll(".nb_settings_check")).toHaveLength(1);
  await press("立即重启");
  expect(bridge.sent).toContainEqual(["mainService.relaunchApp"]);
});

test("nobody is signed out without being asked", async () => {
  const called: string[] = [];
  // `void` makes the service answer undefined to everything, while the names of the methods are
  // kept in order.
  await open((method) => void called.push(method));
  await press("个人信息");
  await press("退出登录");
  expect(called).not.toContain("LoginManager.loginOut");
  await press("退出登录");
  expect(called).toContain("LoginManager.loginOut");
});

test("the settings open once, for who signs in without Halyx, and nothing can be touched while the drive moves", async () => {
  const Host = defineComponent(() => (useSettings(), () => h("main")));
  const answers = { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => true };
  const { bridge, platform } = await openTestPage(Host, { shell: { answers } });
  // Both events come before the sign-in check has answered. `openSettings` looks at `settings`
  // after that wait, so the second finds the dialog of the first.
  for (let times = 0; times < 2; times++) bridge.emit("MSG_MENU_SETTING", true);
  await expect.poll(() => document.querySelectorAll(".nb_settings").length).toBe(1);
  platform.Sse.emit("migrate_start", undefined);
  await expect.poll(() => document.querySelector(".nb_moving")?.textContent).toContain("文件迁移中");
  // The note has to go after a failed move too, hence a `ret` other than 0.
  platform.Sse.emit("migrate_complete", { ret: -1 });
  await expect.poll(() => document.querySelector(".nb_moving")).toBeNull();
});
