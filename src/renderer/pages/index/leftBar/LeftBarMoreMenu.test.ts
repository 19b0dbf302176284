import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { h } from "vue";
import LeftBarMoreMenu from "@/renderer/pages/index/leftBar/LeftBarMoreMenu.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const server = "https://drive.test:8443";

async function open(facts: { readonly admin: boolean; readonly isStandalongLogin: boolean }) {
  const page = await openTestPage(() => h(LeftBarMoreMenu, facts), {
    shell: { modules: { loginAccount: { vid: "5", corpId: "8" } } },
    service: (method) =>
      ({
        "AdminManger.getToken": { st: "a&b" },
        "RestManager.getAdminServerConfigBashUrl": server,
        "AdminManger.getNormalUserSupportUrl": { feedback_url: "https://help.test/" },
      })[method],
  });
  return {
    ...page,
    choose: async (): Promise<string | undefined> => {
      page.root.querySelector("button")?.click();
      await flushPromises();
      const entry = document.querySelector<HTMLElement>("[role^=menuitem]");
      entry?.click();
      for (let turn = 0; turn < 5; turn++) await flushPromises();
      return entry?.textContent?.trim();
    },
  };
}

test("an administrator without Halyx is signed in to the console by a token, which no log holds", async () => {
  const { choose, bridge } = await open({ admin: true, isStandalongLogin: true });
  expect(await choose()).toBe("管理后台");
  expect(bridge.sent).toContainEqual(["windowManager.openExternalBrowser", `${server}/disk/mngpage?token=a%26b`]);
  expect(JSON.stringify(bridge.sent.filter(([channel]) => !channel.includes("openExternalBrowser")))).not.toContain("a%26b");
});

test("a member finds help where the company has it, and else no menu", async () => {
  const { choose, bridge, root, store } = await open({ admin: false, isStandalongLogin: false });
  expect(root.querySelector("button")).toBeNull();
  store.commit("updateGlobalConfig", { contact_service: 1 });
  await flushPromises();
  expect(await choose()).toBe("帮助与反馈");
  expect(bridge.sent.find(([channel]) => channel.endsWith("getOrOpenInnerBrowser"))?.[1]).toMatchObject({
    url: "https://help.test/",
    isNeedHalyxUA: true,
  });
});
