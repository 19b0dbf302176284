/*
 * Runs the whole document page against a web view that exists only as a few functions.
 * openDocument opens document w2_1, and the tests then play the frame's part by emitting its
 * events and calls, and the shell's part through the bridge. What the page does is read from four
 * records: loads of the frame, messages said to the document, requests sent by the bridge, and the
 * rendered elements. Most steps need flushPromises before the check, because the page reacts
 * through promises.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { WebView, WebViewEvents, WebViewOptions } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import DocumentPage from "@/renderer/pages/document/DocumentPage.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const server = "https://drive.test";
const url = `${server}/cgi-bin/doc/scrivo/word?docid=w2_1`;

type TestWindow = { readonly happyDOM: { readonly settings: { enableIframePageLoading: boolean } } };

async function openDocument() {
  (window as unknown as TestWindow).happyDOM.settings.enableIframePageLoading = true;
  let acts = 0;
  // Sets the count to one and doesn't add to it, so two clicks in a row still allow a single act.
  const act = (): void => void (acts = 1);
  const events = new Events<WebViewEvents>();
  const loads: Array<[url: string, options?: WebViewOptions]> = [];
  const said: unknown[] = [];
  const view = {
    on: (name: keyof WebViewEvents, listener: never) => events.on(name, listener),
    load: async (...load: [string, WebViewOptions]) => void loads.push(load),
    send: async (message: unknown) => void said.push(message),
    // Uses up the click: the first call after act gives true, the next false. The count never
    // falls below 0.
    takeAct: async () => acts > 0 && acts-- > 0,
  } as unknown as WebView;
  const page = await openTestPage(DocumentPage, { shell: { webView: () => view } });
  const shown = { id: "w2_1", url, name: "计划", userAgent: "Own/1", isFirstLaunch: false, startTime: 0 };
  page.bridge.emit(LETTRIO_TYPE.DOCREADY, shown);
  await flushPromises();
  // Calls are answered only once the frame's address lies within the documents' path, so this has
  // to come before any call.
  events.emit("navigated", url);
  const call = async (method: string, origin = server, ...args: unknown[]): Promise<void> => {
    events.emit("hostMessage", JSON.stringify({ id: 1, method, args }), origin);
    await flushPromises();
  };
  // Covers both ways out, by scheme address and by document, and keeps only what was to be opened.
  const opened = () => page.bridge.sent.filter(([name]) => /openSchemeUrl|openlettrio/.test(name)).map(([, what]) => what);
  return { ...page, act, events, loads, said, call, opened };
}

test("a document may ask for what is on its list, and only while its window shows it", async () => {
  const { bridge, events, loads, said, call } = await openDocument();
  expect(loads).toEqual([
    [url, expect.objectContaining({ startScript: { source: "/document.js", below: `${server}/cgi-bin/doc/` } })],
  ]);
  await call("LoginManager.clearLoginAccountInfo");
  // A refusal is sent as a value and not as an error.
  expect(said).toEqual([expect.objectContaining({ value: { err_msg: "not allowed", err_code: -5002 } })]);
  // From a foreign origin even a listed call gets no answer, so said keeps its single entry.
  await call("hideLoading", "https://elsewhere.test");
  // The first path lies outside the documents. The second begins like one of theirs, but its
  // encoded "../" steps lead out, so comparing the beginning isn't enough.
  for (const path of ["/disk/mngpage", "/cgi-bin/doc/..%2f..%2fdisk/s"]) {
    events.emit("navigated", server + path);
    await call("mainProcessModule.LettrioWindowController.setDocCookies");
  }
  expect(said).toHaveLength(1);
  expect(bridge.sent.some(([name]) => name.includes("setDocCookies"))).toBe(false);
});

test("a page that names no document has nothing of the one before it", async () => {
  const { events, said, call } = await openDocument();
  // The address is below the documents' path yet yields no id, so the current id is empty and must
  // not fall back on w2_1. The key of w2_1 is therefore refused.
  events.emit("navigated", `${server}/cgi-bin/doc/scrivo//word?docid=w2_9`);
  await call("LettrioLevelDB.handle", server, { method: "set", params: [[{ key: "w2_1_5" }]] });
  expect(said).toEqual([expect.objectContaining({ value: { err_msg: "not a key of this document", err_code: -5002 } })]);
});

test("nobody else's page stays in a document's window; where a click has led, the browser shows", async () => {
  const { act, events, loads, opened, root } = await openDocument();
  act();
  events.emit("navigated", "https://elsewhere.test/a");
  await flushPromises();
  expect(opened()).toEqual(["https://elsewhere.test/a"]);
  // The click is used up by opening the address outside, and the document is loaded a second time
  // in its own window.
  expect(loads.map(([address]) => address)).toEqual([url, url]);
  for (let times = 0; times < 2; times++) events.emit("navigated", "https://elsewhere.test/b"); // it leads there by itself
  await flushPromises();
  // Without a click nothing more is opened. The first of the two brings the document back, which
  // is load 3; the second comes within calmMs and ends in the failed state.
  expect([opened().length, loads.length]).toEqual([1, 3]);
  // The state's button is the member's own decision, so it loads again despite the calm time.
  root.querySelector<HTMLElement>(".nb_state button")?.click();
  await flushPromises();
  expect(loads).toHaveLength(4);
});

test("a document's links to others open them in their windows, a crash brings it back", async () => {
  const { events, loads, opened } = await openDocument();
  const shared = `${server}/cgi-bin/doc/s?k=c`;
  const other = `${server}/cgi-bin/doc/scrivo/excel?docid=e2_5`;
  events.emit("newWindow", other);
  // Neither a document of this server nor a web address, so it leaves no entry among the opened
  // ones.
  events.emit("newWindow", "file:///etc/passwd");
  events.emit("newWindow", shared);
  expect(opened()).toEqual([
    { id: "e2_5", url: other },
    `lettrio://public.action/openlettriobyauthpage?url=${encodeURIComponent(shared)}`,
  ]);
  events.emit("crashed");
  await flushPromises();
  expect(loads).toHaveLength(2);
});

test("a document that was left by a link in its text comes back when it is opened again", async () => {
  const { bridge, events, loads, said } = await openDocument();
  const again = { url: `${url}&scode=s`, startTime: 1 };
  bridge.emit(LETTRIO_TYPE.URL_CHANGE, again);
  // The same document is still on view, so it is only told of the new address and not loaded
  // again.
  expect([loads.length, said]).toEqual([1, [{ lettrio: true, event: "url_change", value: again }]]);
  // Now the frame shows w2_9, so the same event has to load w2_1 anew, with the address that the
  // event brought.
  events.emit("navigated", `${server}/cgi-bin/doc/scrivo/word?docid=w2_9`);
  bridge.emit(LETTRIO_TYPE.URL_CHANGE, again);
  await flushPromises();
  expect(loads.map(([address]) => address)).toEqual([url, again.url]);
});

test("only a click lets a document fill the clipboard, once", async () => {
  const { act, bridge, call } = await openDocument();
  const copied = () => bridge.sent.filter(([name]) => name.includes("writeText")).map(([, text]) => text);
  await call("DocWindowAddon.copyLink", server, "https://bad.test/", "计划");
  expect(copied()).toEqual([]);
  act();
  // One click for two links: the first uses it up and the second is refused.
  for (const link of ["https://drive.test/s?k=1", "https://bad.test/"])
    await call("DocWindowAddon.copyLink", server, link, "计划");
  expect(copied()).toEqual(["https://drive.test/s?k=1"]);
});

test("the mask goes when a page is ready, or has nothing to say; one that can't be reached is tried again", async () => {
  const { events, loads, call, root, store } = await openDocument();
  const mask = (): Element | null => root.querySelector("#lettrio_loading_mask");
  // Any call but the start script's own shows that the page knows the program, so finishLoad
  // leaves the mask for hideLoading to lift.
  await call("StatusManager.getOnLine");
  events.emit("finishLoad");
  await flushPromises();
  expect(mask()).not.toBeNull();
  await call("hideLoading");
  expect(mask()).toBeNull();

  events.emit("failLoad", "", url);
  await flushPromises();
  expect(root.querySelector(".nb_state")?.textContent).toContain("连接失败");
  // Any change of onLine, in either direction, sets off another try.
  store.commit("status_update", { onLine: !store.state.status.onLine });
  await flushPromises();
  expect(loads).toHaveLength(2);
  events.emit("navigated", url);
  await flushPromises();
  // The failure stays on view until the frame has arrived somewhere; only then does the mask
  // replace it.
  expect([root.querySelector(".nb_state"), mask() !== null]).toEqual([null, true]);
  // The navigation has forgotten the earlier call, so this time finishLoad alone lifts the mask.
  events.emit("finishLoad");
  await flushPromises();
  expect(mask()).toBeNull();
});

test("a document goes back to the chat that it was made in, with the name of who wrote it", async () => {
  const { bridge, call, events, root } = await openDocument();
  const made = `${url}&createFromConvId=6&createFromConvName=x`;
  bridge.emit(LETTRIO_TYPE.DOCREADY, { id: "w2_1", url: made, name: "计划", userAgent: "", isFirstLaunch: false, startTime: 0 });
  events.emit("navigated", made);
  // Has to follow the navigation, which clears the author. The "8" given here comes back as
  // creatorVid below.
  await call("hideLoading", server, "8");
  root.querySelector<HTMLElement>(".nb_conversations_share")?.click();
  await flushPromises();
  const sent = bridge.sent.find(([, name]) => name === "halyx/forward2SpecialHalyxConv");
  const document = { docId: "w2_1", title: "计划", creatorVid: "8" };
  expect(sent?.[2]).toMatchObject({ conversationId: "6", documents: [document] });
});

test("chats about the document stand beside it, and it is sent to no others", async () => {
  const { act, bridge, call, events, root } = await openDocument();
  // The address that was opened names no chat, so chat 6 doesn't become the origin.
  events.emit("navigated", `${url}&createFromConvId=6&createFromConvName=x`); // its script may do so
  await call("hideLoading");
  const chat = { conversationId: "5", conversationName: "核心组", unreadCount: 12 };
  bridge.emit("halyx_unreadCountChange", { data: { ...chat, docId: "w2_2" } });
  await flushPromises();
  expect(root.textContent).not.toContain("核心组");
  bridge.emit("halyx_unreadCountChange", { data: { ...chat, docId: "w2_1" } });
  await flushPromises();
  expect(root.textContent).toContain("核心组···");

  const settings = { authorVid: "7", fileName: "计划", mainKey: "" };
  for (const conversationId of ["6", "5"]) {
    // Each try gets a click of its own, so a missing click can't be why chat 6 is refused.
    act();
    await call("HostChatBridge.forwardToConversion", server, { conversationId }, settings);
  }
  const sent = bridge.sent.filter(([, name]) => name === "halyx/forward2SpecialHalyxConv").map(([, , fields]) => fields);
  expect(sent).toEqual([
    expect.objectContaining({ conversationId: "5", documents: [expect.objectContaining({ docId: "w2_1", creatorVid: "7" })] }),
  ]);
  // Names both chat and document, as a close event for another document would leave the list
  // alone.
  bridge.emit("halyx_closeDiscussWindow", { data: { conversationId: "5", docId: "w2_1" } });
  await flushPromises();
  expect(root.textContent).not.toContain("核心组");
});
