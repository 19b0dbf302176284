/*
 * Mounts the menu on a test page with a faked shell and service, picks entries by their visible
 * text, and checks what reaches the bridge or the DOM. The tests start from `open`, which answers
 * the page together with `choose` and the mutable `messages`. The service copies `messages` at the
 * time of the call, so a test changes the unread count by assigning to it and then emitting a
 * notice.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import type { CorpItem } from "@/common/contract/corpManager";
import LeftBarMoreMenu from "@/renderer/pages/index/leftBar/LeftBarMoreMenu.vue";
import { leftBarKey, type LeftBarContext } from "@/renderer/pages/index/leftBar/leftBarContext";
import { openTestPage } from "@/renderer/testPage.fixture";

const server = "https://drive.test:8443";

async function open(facts: { readonly admin: boolean; readonly isStandalongLogin: boolean }) {
  const messages = { unread: 1 };
  const page = await openTestPage(() => h(LeftBarMoreMenu, facts), {
    shell: { modules: { loginAccount: { vid: "5", corpId: "8" } } },
    service: (method) =>
      ({
        "NotifyManager.getRedPoint": { ...messages },
        "AdminManger.getToken": { st: "a&b" },
        "RestManager.getAdminServerConfigBashUrl": server,
        "AdminManger.getNormalUserSupportUrl": { feedback_url: "https://help.test/" },
      })[method],
    // An empty object passes the check in `useLeftBar`, which throws when nothing is provided; an
    // entry that calls one of its methods can't be chosen here.
    prepare: ({ app }) => app.provide(leftBarKey, {} as LeftBarContext),
  });
  return {
    ...page,
    messages,
    /** Answers whether there is such an entry. */
    choose: async (name: string): Promise<boolean> => {
      const button = page.root.querySelector("button");
      button?.click();
      await flushPromises();
      const entries = [...document.querySelectorAll<HTMLElement>("[role^=menuitem]")];
      const entry = entries.find(({ textContent }) => textContent.trim() === name);
      // Without such an entry the button gets a second click that shuts the menu, so that the next
      // call of `choose` opens it again.
      (entry ?? button)?.click();
      for (let turn = 0; turn < 5; turn++) await flushPromises();
      return entry !== undefined;
    },
  };
}

test("an administrator without Halyx is signed in to the console by a token, which no log holds", async () => {
  const { choose, bridge } = await open({ admin: true, isStandalongLogin: true });
  expect(await choose("管理后台")).toBe(true);
  // The token `a&b` must arrive as `a%26b`, or its second half would be read as another parameter.
  // The address without the token goes along as the last argument.
  expect(bridge.sent).toContainEqual([
    "windowManager.openUnseen",
    `${server}/disk/mngpage?token=a%26b`,
    `${server}/disk/mngpage`,
  ]);
  expect(JSON.stringify(bridge.sent.filter(([channel]) => !channel.includes("openUnseen")))).not.toContain("a%26b");
});

test("a member finds help where the company has it", async () => {
  const { choose, bridge, store } = await open({ admin: false, isStandalongLogin: false });
  expect(await choose("帮助与反馈")).toBe(false);
  store.commit("updateGlobalConfig", { contact_service: 1 });
  await flushPromises();
  expect(await choose("帮助与反馈")).toBe(true);
  expect(bridge.sent.find(([channel]) => channel.endsWith("getOrOpenInnerBrowser"))?.[1]).toMatchObject({
    url: "https://help.test/",
    isNeedHalyxUA: true,
  });
});

test("a red point stands on the menu while something is unread, and goes when that has been read elsewhere", async () => {
  const { root, store, bridge, messages } = await open({ admin: false, isStandalongLogin: false });
  store.commit("account_update", { corps: [{ corpid: "8" } as CorpItem] });
  await vi.waitFor(() => expect(root.querySelector(".nb_badge")).not.toBeNull());
  // The notice alone carries no count: the menu has to ask the service again, which now answers 0.
  messages.unread = 0;
  bridge.emit("receiveNotifyCenterNoticeInfo", { notify_type: 20011, msg_detail: "{}" });
  await vi.waitFor(() => expect(root.querySelector(".nb_badge")).toBeNull());
});
