/*
 * Mounts the preview component with a scripted web view and service in place of the real ones, and
 * checks what a user would see or cause. openDocument builds this scene for the tests: the texts
 * play the pages that the view loads one after the other, the preview function plays the server's
 * answer, and the returned handles record loads, service calls and emitted events. Setting isOpen
 * to false unmounts the component, which is how the tests leave a document midway. Timers are fake
 * throughout, so the pauses between reloads pass only when a test advances them.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { h, shallowRef } from "vue";
import type { WebView, WebViewEvents } from "@/common/contract/pageBridge";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Events } from "@/common/events";
import PreviewDocument from "@/renderer/pages/preview/document/PreviewDocument.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * The setting belongs to happy-dom and not to the standard Window type, hence the cast where it is
 * used.
 */
type TestWindow = { readonly happyDOM: { readonly settings: { enableIframePageLoading: boolean } } };
beforeEach(() => {
  (window as unknown as TestWindow).happyDOM.settings.enableIframePageLoading = true;
  // Only these two are replaced: promises go on settling by themselves, and a test that needs a
  // fixed clock sets Date.now itself.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => void vi.useRealTimers());

const file = { id: "f.1", fileId: "store.1", name: "a.docx", type: 2, thumbFileId: "" } as UIFileItem;
const server = "https://drive.test/cgi-bin/disk/viewfile?key=1";
/**
 * Both ret and cgi count when a reply is judged: a converting code is believed only from viewfile,
 * and 0 means waiting only from convert or preview. Without a url, JSON.stringify drops the key,
 * and the address loaded before is used again.
 */
const reply = (ret: number, url?: string, cgi = "viewfile"): string =>
  JSON.stringify({ head: { ret, cgi: `vldiskpreviewlogicsvr/${cgi}` }, body: { url } });
const page = "file:///tmp/.previewTmp/preview%201.html";

/** `texts` are what the view's pages hold, one after the other; the last one stays. */
async function openDocument(
  texts: ReadonlyArray<string | null>,
  preview: (password: string) => unknown = () => "",
  loading = Promise.resolve(),
) {
  const events = new Events<WebViewEvents>();
  const loads: string[] = [];
  const acts: true[] = [];
  const view = {
    on: (name: keyof WebViewEvents, listener: never) => events.on(name, listener),
    load(url: string) {
      loads.push(url);
      return loading;
    },
    // The number of loads picks the text: the first load reads texts[0], and with four texts a
    // fifth load would still read texts[3].
    run: async () => texts[Math.min(loads.length, texts.length) - 1],
    send: vi.fn(async () => {}),
    // Each call uses up one act, so a single click can pay for a single link.
    takeAct: async () => acts.pop() ?? false,
  } as unknown as WebView;
  const [told, isOpen, asked] = [vi.fn(), shallowRef(true), [] as string[]];
  const { root, bridge } = await openTestPage(
    () =>
      isOpen.value &&
      h(PreviewDocument, {
        curPreviewFile: file,
        curFileIdDownloadFlag: false,
        isMarked: false,
        openText: "",
        onMainAreaLoadError: () => told("absent"),
        onToggleGetFileIsexist: () => told("gone"),
      }),
    {
      shell: { webView: () => view },
      // Notes each PreviewManager call without its 15-character prefix, in order, so that
      // asked.at(-1) is the latest one. Other services get undefined and are not noted.
      service(method, [argument]) {
        if (!method.startsWith("PreviewManager.")) return undefined;
        asked.push(method.slice(15));
        if (method === "PreviewManager.convert") return { url: `${server}&r=1` };
        return method === "PreviewManager.preview" ? preview((argument as { password: string }).password) : undefined;
      },
    },
  );
  const isShown = () => root.querySelector("iframe")?.classList.contains("is-shown");
  return {
    root,
    loads,
    isShown,
    asked,
    told,
    // Goes out as text because the component parses host messages from JSON.
    say: (message: object) => events.emit("hostMessage", JSON.stringify(message), "null"),
    act: () => acts.push(true),
    opened: () => bridge.sent.filter(([name]) => name.includes("openSchemeUrl")).map(([, address]) => address),
    isOpen,
  };
}

// With Date.now fixed at 5, r=1 becomes r=5 in the second address. The first reload has no pause;
// the next ones fall at 2,000 and 4,000 ms, so there are two loads at 1,900 and four at 4,000.
// Leaving aborts the pause that is then running.
test("while the server converts, the view asks again: at once, then every two seconds, and no more once it is left", async () => {
  vi.spyOn(Date, "now").mockReturnValue(5);
  const { loads, isShown, isOpen } = await openDocument([
    reply(-9200, `${server}&r=2`),
    reply(-9204),
    reply(0, "", "convert"),
    reply(-9200),
  ]);
  expect(loads).toEqual([`${server}&r=1`, `${server}&r=5`]);
  await vi.advanceTimersByTimeAsync(1_900);
  expect(loads).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(2_100);
  expect([loads.length, isShown()]).toEqual([4, false]);
  isOpen.value = false;
  await vi.advanceTimersByTimeAsync(9_000);
  expect(loads).toHaveLength(4);
});

/**
 * A text without an object under head counts as the document itself. The reply that leads
 * elsewhere has a code that would mean waiting, but its other origin makes nextAddress throw
 * before anything is loaded from there.
 */
const outcomes = [
  { name: "a document that holds JSON", texts: ['{"head": 3}'], shown: true, says: "" },
  { name: "an empty document", texts: [""], shown: true, says: "" },
  { name: "a document that is locked", texts: [reply(-9205)], shown: false, says: "此文件受密码保护" },
  { name: "one that is too large", texts: [reply(-9206)], shown: false, says: "预览加载异常" },
  { name: "a reply that nobody knows", texts: [reply(0, "", "other")], shown: false, says: "预览加载异常" },
  { name: "a reply that leads elsewhere", texts: [reply(-9200, "https://evil.test/")], shown: false, says: "预览加载异常" },
  { name: "a page that does not come", texts: [null], shown: false, says: "预览加载异常" },
];
test.each(outcomes)("$name", async ({ texts, shown, says }) => {
  const { root, isShown } = await openDocument(texts);
  expect([isShown(), root.textContent?.includes(says)]).toEqual([shown, true]);
});

/**
 * The component's first ask carries no right password either, so it fails with the same code and
 * brings up the password field that enter needs.
 */
const onlyWith = (right: string) => (password: string) => {
  if (password === right) return page;
  throw -9205;
};
/**
 * The field must be empty before each entry, so this also checks that a refused password does not
 * stay in it. The flush lets the attempt run before the caller looks.
 */
async function enter(root: HTMLElement, password: string): Promise<void> {
  const field = root.querySelector("input") as HTMLInputElement;
  expect(field.value).toBe("");
  field.value = password;
  field.dispatchEvent(new Event("input"));
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  await flushPromises();
}

// The one load shows that the wrong password never reached the view. The path keeps its %20 as it
// is behind /_local, and forgetPage comes after the load has ended.
test("a password opens the page, which is forgotten once it is there; a wrong one is said to be wrong", async () => {
  const { root, loads, isShown, asked } = await openDocument(["text"], onlyWith("right"));
  await enter(root, "wrong");
  expect(root.textContent).toContain("密码错误");
  await enter(root, "right");
  expect([loads, isShown(), asked.at(-1)]).toEqual([["/_local/tmp/.previewTmp/preview%201.html"], true, "forgetPage"]);
});

// The load never settles, so forgetPage can't follow it in the normal way. Unmounting aborts the
// signal, which ends the wait and lets the finally block run.
test("a page that a password has opened is forgotten as well when it is left before it has come", async () => {
  const { root, asked, isOpen } = await openDocument([], onlyWith("right"), new Promise(() => {}));
  await enter(root, "right");
  expect(asked.at(-1)).toBe("preview");
  isOpen.value = false;
  await flushPromises();
  expect(asked.at(-1)).toBe("forgetPage");
});

// The first link comes before any act and is refused; the flush lets that finish before the click
// is added. The second link then takes the click, and the third finds none left.
test("a link opens after a click, once each", async () => {
  const { say, act, opened } = await openDocument(["text"], () => page);
  const [first, second, third] = ["https://a.test/1", "https://a.test/2", "https://a.test/3"];
  say({ func: "isHref", data: { target: first } });
  await flushPromises();
  act();
  for (const target of [second, third]) say({ func: "isHref", data: { target } });
  await vi.waitFor(() => expect(opened()).toEqual([second]));
  await flushPromises();
  expect(opened()).toHaveLength(1);
});

// The absent state is set by the page's own message and stays, since only a loading document can
// become shown. In the second scene the code -9007 comes from the preview call itself, before any
// page is loaded.
test("a page that says it has nothing gives way to the card, and a file that is gone is said to be", async () => {
  const { say, told } = await openDocument(["text"], () => page);
  say({ func: "convertHtml", data: { convertHtmlFlag: false } });
  await flushPromises();
  expect(told.mock.calls).toEqual([["absent"]]);
  const gone = await openDocument([], () => Promise.reject(-9007));
  expect(gone.told.mock.calls).toEqual([["gone"]]);
});
