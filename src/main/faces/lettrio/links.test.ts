/*
 * Sends document links into a scripted shell, as program arguments, as further starts and as words
 * from Halyx, and checks what reaches the windows. The constants at the top build links and
 * default service answers, and `open` starts a shell with them and adds readers for shown
 * documents and message boxes. Since the work goes on after a click, the tests wait with
 * `vi.waitFor` for what must come. Two tests start the shell without `open`, because they need it
 * before a member is signed in.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { ShownDocument } from "@/common/contract/documentWindows";
import { DriveResult } from "@/common/wire/results";
import { openMainWindow, startScriptedShell, type ShellOptions } from "@/main/scriptedShell.fixture";
import { faceId } from "@/main/windows/BaseWindowController";

const server = { url: "https://drive.test", host: "drive.test", cacertPath: "" };
const service: ShellOptions["service"] = {
  "RestManager.getAdminServerConfigExport": async () => server,
  "DocManager.login": async () => ({}),
  "DocManager.localLogin": async () => ({ nimbra_skey: "own" }),
};
const halyx = { halyx_getHalyxLangConfig: { ret: 0, data: { type: 0 } }, halyx_openmain: {} };
/**
 * Names a host other than the server's, so that a shown address with `server.url` as its origin
 * proves that the host was replaced.
 */
const documentUrl = (id: string): string => `https://elsewhere.test/cgi-bin/doc/scrivo/word?docid=${id}`;
/**
 * `URLSearchParams` encodes the values, so a nested address with its own "?" and "&" stays a
 * single value of the link.
 */
const linkTo = (command: string, query: Record<string, string>): string =>
  `lettrio://public.action/${command}?${new URLSearchParams(query)}`;

async function open(options: ShellOptions = {}) {
  // Service methods of a test replace the defaults name by name, while `halyx` stands after the
  // spread and so overrides one given in `options`.
  const shell = await openMainWindow({ ...options, halyx, service: { ...service, ...options.service } });
  const { desktop } = shell;
  const shown = (): ShownDocument[] =>
    desktop.windows.all().flatMap((window) =>
      desktop
        .pageOf(window)
        .sent.filter(({ channel }) => channel === LETTRIO_TYPE.DOCREADY)
        .map(({ args }) => args[0] as ShownDocument),
    );
  const boxes = () => desktop.dialogs.boxes.map(({ options }) => options.message);
  return { ...shell, shown, boxes, click: (link: string) => desktop.lock.startAgain(link) };
}

const chatNames = ["convid", "convname", "createFromConvId", "createFromConvName", "room_id", "room_name"];
/**
 * The names share one value, so a single search for "组" finds whichever of them slipped through.
 */
const fromChat = Object.fromEntries(chatNames.map((name) => [name, "#组"]));
/**
 * Holds chat names in forms that a plain comparison misses: "%43" decodes to a capital "C", and a
 * URL parser drops the tab, which leaves "roomid".
 */
const chatInAddress = `${documentUrl("w2_1")}&createFromConvId=9&%43onversationid=8&conversationName=x&room\tid=7`;

test("Halyx opens a document from a chat, and what it says of that can't change the address", async () => {
  const shell = await open();
  const query = {
    url: chatInAddress,
    id: "w2_2",
    title: "计划",
    mainid: "1&docid=w2_3",
    roomId: "5",
    convid: "6",
    convname: "#组",
  };
  // `replace` changes the first match alone, which is the protocol; the command "openlettrio"
  // keeps its name.
  const schema = linkTo("openlettrio", query).replace("lettrio", "lettriolocal");
  shell.halyx.say("halyx_opendocs", { data: { schema } });
  await vi.waitFor(() => expect(shell.shown()).toHaveLength(1));
  const [{ id, url, name }] = shell.shown() as [ShownDocument];
  expect([id, name, new URL(url).origin]).toEqual(["w2_1", "计划", server.url]);
  // The chat comes from the link's own values, roomId 5 and convid 6, and the 9, 8, x and 7 in the
  // address are gone. The "&docid=w2_3" stays inside mainid and does not become a second docid.
  const values = { docid: "w2_1", mainid: "1&docid=w2_3", convid: "5", conversationid: "6", conversationname: "#组" };
  expect(Object.fromEntries(new URL(url).searchParams)).toEqual(values);
});

test("of all others' links none says for which chat something is opened or made", async () => {
  const link = linkTo("openlettrio", { url: chatInAddress, roomId: "5", ...fromChat });
  // The first link is there at the launch, the others come to a running program, so both ways into
  // the shell are covered.
  const shell = await open({ args: [link] });
  shell.click(linkTo("openlettrio", { url: documentUrl("w2_2"), ...fromChat }));
  shell.click(linkTo("template", { type: "doc", ...fromChat }));
  shell.click(linkTo("formTemplate", { source: "web", ...fromChat }));
  await vi.waitFor(() => expect(shell.shown()).toHaveLength(2));
  const queries = shell.shown().map(({ url }) => Object.fromEntries(new URL(url).searchParams));
  expect(queries).toEqual([{ docid: "w2_1" }, { docid: "w2_2" }]);
  const sent = (channel: string) =>
    shell.desktop.windows.all().flatMap((window) =>
      shell.desktop
        .pageOf(window)
        .sent.filter((message) => message.channel === channel)
        .map(({ args }) => args[0]),
    );
  await vi.waitFor(() => expect(sent("showFormWindow")).toMatchObject([{ query: { source: "web" } }]));
  await vi.waitFor(() => expect(sent("redirectRouter")).toHaveLength(1));
  expect(JSON.stringify([...sent("showFormWindow"), ...sent("redirectRouter")])).not.toContain("组");
});

test("a wish for a new document makes one, however often it is clicked, and opens it by its own id", async () => {
  const made: unknown[] = [];
  const createWord = (...place: unknown[]) => {
    made.push(place);
    return { file_id: "f.1", doc_id: "w2_7", doc_url: documentUrl("w2_7"), name: "无标题" };
  };
  const shell = await open({ service: { "FileOperator.createWord": createWord } });
  // No await stands between the clicks, so the second comes before the new document is shown.
  for (let time = 0; time < 2; time++) shell.click(linkTo("create", { type: "word" }));
  await vi.waitFor(() => expect(shell.shown()).toMatchObject([{ id: "w2_7" }]));
  expect(made).toEqual([["", "11", "d.22.c", "d.22.c", ""]]);
});

const shareLink = linkTo("openlettriobyauthpage", { url: "https://a.test/s?k=1" });
const failures = [
  { name: "a document is closed to them", link: shareLink, ret: DriveResult.notAllowed, want: "没有权限查看该文档" },
  { name: "a shared document is gone", link: shareLink, want: "该文档已被删除" },
  { name: "a document is gone", link: linkTo("openlettrio", { url: documentUrl("w2_1") }), want: "该文档已被删除" },
  { name: "a link has no code", link: linkTo("openlettriobyauthpage", { url: "https://a.test/s" }), want: "打开文档失败" },
  { name: "nothing can be made", link: linkTo("create", { type: "word" }), want: "打开文档失败" },
];
// A case without `ret` is refused with documentDeleted. The creation of a document meets that code
// too, yet its member is told the general message.
test.each(failures)("the member is told when $name", async ({ link, want, ret = DriveResult.documentDeleted }) => {
  const refuse = () => {
    throw Object.assign(new Error("refused"), { ret });
  };
  const methods = ["FileAuthManager.getFileAuth", "FileOperator.createWord", "ShareManager.getDocInfoByShareCode"];
  const shell = await open({ service: Object.fromEntries(methods.map((method) => [method, refuse])) });
  shell.click(link);
  await vi.waitFor(() => expect(shell.boxes()).toEqual([want]));
});

test("of links that come before the sign-in, the last one is obeyed", async () => {
  // Does nothing until the service is asked for the login time; the wait for that call below makes
  // sure that `signIn` holds the real resolver before it is called.
  let signIn = (): void => {};
  const wait = () => new Promise<void>((resolve) => void (signIn = resolve));
  const shell = await startScriptedShell({ halyx, service: { ...service, "CorpManager.updateCorpLoginTime": wait } });
  await vi.waitFor(() => expect(shell.calls).toContain("CorpManager.updateCorpLoginTime"));
  await shell.desktop.settled();
  for (const id of ["w2_1", "w2_2"]) shell.desktop.lock.startAgain(linkTo("openlettrio", { url: documentUrl(id) }));
  await shell.desktop.settled();
  signIn();
  await shell.started;
  await vi.waitFor(() => expect(shell.pages()).toContain("document.html"));
  await sleep(100); // nothing tells that a link is not obeyed
  expect(shell.pages().filter((page) => page === "document.html")).toHaveLength(1);
  await shell.stop();
});

test("Halyx opens the list of documents and is answered; a link for another member only leads there", async () => {
  const shell = await open();
  shell.halyx.say("halyx_openmain", { data: { target: "lettrio" } });
  await vi.waitFor(() => expect(shell.pages()).toContain("lettrio.html"));
  await vi.waitFor(() => expect(shell.halyx.received.map(({ name }) => name)).toContain("halyx_openmain"));
  expect(await shell.preference.get("lettrio_open_counts")).toBe(1);
  // The member's own vid is another than "23", so the link is not opened and the main window gets
  // a message in its place.
  shell.click(linkTo("openlettrio", { url: documentUrl("w2_1"), vid: "23" }));
  const sent = () => shell.desktop.windows.all().flatMap((window) => shell.desktop.pageOf(window).sent);
  await vi.waitFor(() => expect(sent().map(({ channel }) => channel)).toContain("jumpToLettrioHomepageFromOtherAccount"));
  expect(shell.pages()).not.toContain("document.html");
});

test("the sign-in window looks like the face that the last link was for", async () => {
  const shell = await startScriptedShell({ halyx: { ...halyx, halyx_getVid: { ret: -2 } }, service });
  await shell.started;
  const [window] = shell.desktop.windows.all();
  // The documents' link goes first, so the second step has to see `appId` change again on the same
  // window.
  for (const [link, appId] of [
    [linkTo("openmain", {}), faceId.docs],
    ["nimbra://public.action/openhomepage", faceId.drive],
  ] as const) {
    shell.desktop.lock.startAgain(link);
    await vi.waitFor(() => expect(window?.appId).toBe(appId));
  }
  await shell.stop();
});
