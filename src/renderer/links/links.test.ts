/*
 * Runs the link adapter inside a test page with a faked shell and service, then reads from the
 * bridge what the page asked to have opened. A long table covers single links as they come from
 * messages; the tests after it cover failures, the setting for documents, what messages may not
 * do, and notices in main and small windows. `openPage` builds a fresh page for each case, so no
 * case sees the calls or the store of another.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { inject } from "vue";
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import { busKey } from "@/renderer/bus/bus";
import {
  linkPlaceKey,
  smallDriveWindow,
  useSchemaAdpter,
  type LinkPlace,
  type SchemaAdpter,
} from "@/renderer/links/useSchemaAdpter";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * The faked service gives this as the drive server's address; scheme, host and port must all match
 * for a link to count as the company's.
 */
const server = "https://drive.test:8443";
const away = "https://away.test";
/**
 * The `docid` in it is what `openlettrio` is expected to get as the id.
 */
const document = "/cgi-bin/doc/scrivo/word?docid=w2_1";

/** A page that follows links, and what it has had opened. */
async function openPage(place: LinkPlace = smallDriveWindow) {
  // Filled while the page is set up, because the adapter needs the app's injections; the `!`
  // further down relies on that.
  let adpter: SchemaAdpter | undefined;
  const messages: unknown[] = [];
  // Messages to the main window are only collected, so a test can compare them as they were sent.
  const mainWindow = { send: async (...message: unknown[]) => void messages.push(message) };
  const page = await openTestPage(
    {
      setup: () => void (adpter = useSchemaAdpter()),
      render: () => "",
    },
    {
      // Must come before the adapter is made, which reads its place once.
      prepare: ({ app }) => void app.provide(linkPlaceKey, place),
      shell: {
        modules: {
          loginAccount: { vid: "5", corpId: "8" },
          windowManager: { getMainWindow: async () => mainWindow as never },
          LettrioSchemaProtocolController: {
            // An address with "broken" in it makes the window fail, which leads to the fallback in
            // the browser.
            async openlettrio(shown) {
              if (JSON.stringify(shown).includes("broken")) throw new Error("no window");
            },
          },
        },
      },
      service: (method) =>
        ({
          "RestManager.getAdminServerConfigBashUrl": server,
          "ConfigManager.halyx_getHalyxAdminServerConfig": {
            nimbra_enable_ssl: true,
            remote_address: "outside.test",
            remote_port: 443,
          },
          "AdminManger.getToken": { st: "secret" },
        })[method],
    },
  );
  // Keeps the calls that open or raise something, and shortens each channel to its last part.
  // Asking for the main window also matches the pattern but opens nothing, hence the exception.
  const opened = (): readonly unknown[] =>
    page.bridge.sent
      .filter(([channel]) => /open|Window\.|MoveTop/i.test(channel) && !channel.includes("getMainWindow"))
      .map(([channel, ...args]) => [channel.split(".").at(-1), ...args]);
  return { ...page, ...adpter!, messages, opened };
}

const inBrowser = (address: string) => ["openSchemeUrl", address];
/**
 * The usual size of a window; `options` comes last and so can replace a measure, as `width=500`
 * does.
 */
const inWindow = (page: string, options = {}) => [
  "getOrOpenWindow",
  { url: `${page}.html`, height: 600, width: 835, minHeight: 580, minWidth: 600, ...options },
];
/**
 * The address in the call may be shorter than the link: the `conversationid` of a chat is gone
 * from it.
 */
const asDocument = (id: string, url: string) => ["openlettrio", { id, url }, { from: "openInWord" }];

/**
 * Names a place on purpose: the cases from messages expect only the tab to get through, the one
 * from a notice expects space and folder too.
 */
const templateStore = "win=lettrioTmlStore&tab=doc&id=s&folderid=f";

const links: Array<[what: string, link: string, opened?: unknown]> = [
  ["a web page", `${away}/a#b`, inBrowser(`${away}/a#b`)],
  ["mail", "mailto:a@b.test", inBrowser("mailto:a@b.test")],
  ["a command of the program", "nimbra://public.action/openspace", inBrowser("nimbra://public.action/openspace")],

  ["a script", " javascript:alert(1)"],
  ["a local file", "file:///etc/passwd"],

  ["a document", server + document, asDocument("w2_1", server + document)],
  [
    "a document, from outside the company",
    `https://outside.test${document}`,
    asDocument("w2_1", `https://outside.test${document}`),
  ],
  [
    "a document by its share link",
    `${server}/cgi-bin/doc/s?k=c`,
    inBrowser(`lettrio://public.action/openlettriobyauthpage?url=${encodeURIComponent(`${server}/cgi-bin/doc/s?k=c`)}`),
  ],
  ["a share link of another host", `${away}/cgi-bin/doc/s?k=c`, inBrowser(`${away}/cgi-bin/doc/s?k=c`)],
  ["a document for a chat", `${server}${document}&conversationid=6`, asDocument("w2_1", server + document)],
  ["a document of another host", away + document, inBrowser(away + document)],
  ["a document of a host named like ours", `${server}@away.test${document}`, inBrowser(`${server}@away.test${document}`)],

  [
    "the administration",
    `${server}/disk/mngpage?a=1#b`,
    ["openUnseen", `${server}/disk/mngpage?a=1&token=secret#b`, `${server}/disk/mngpage?a=1#b`],
  ],
  ["a document by the maker's address", REQUEST_ORIGIN + document, asDocument("w2_1", REQUEST_ORIGIN + document)],
  ["a page beside the administration", `${server}/disk/mngpage%2f..%2fs`, inBrowser(`${server}/disk/mngpage%2f..%2fs`)],
  ["the administration of another host", `${away}/disk/mngpage`, inBrowser(`${away}/disk/mngpage`)],
  ["the administration, unprotected", "http://drive.test:8443/disk/mngpage", inBrowser("http://drive.test:8443/disk/mngpage")],

  ["a window", "tknimbra://open?pagename=about&width=500", inWindow("about", { width: 500 })],
  ["a window that is none for links", "tknimbra://open?pagename=errorTips"],
  ["a window with a page of its own choice", "tknimbra://open?pagename=about&url=errorTips.html&frame=", inWindow("about")],
  [
    "a command in the middle of an address",
    `${away}/?a=tknimbra://open?pagename=about`,
    inBrowser(`${away}/?a=tknimbra://open?pagename=about`),
  ],
  ["the recycle bin", "tknimbra://open?win=recycle&id=7", inWindow("recycle", { id: "7" })],

  ["the template store", `tknimbra://open?${templateStore}`, ["openLettrioTmlStore", { query: { focusTab: "doc" } }]],
  ["the template store", `AdUrlAdpter://window?${templateStore}`, ["openLettrioTmlStore", { query: { focusTab: "doc" } }]],

  ["a target: link", `AdUrlAdpter://link?url=${away}/?a%3D1#b`, inBrowser(`${away}/?a=1#b`)],
  [
    "a target: link to the administration of another host",
    `AdUrlAdpter://link?url=${away}/disk/mngpage`,
    inBrowser(`${away}/disk/mngpage`),
  ],
  ["a target: innerlink", `adurladpter://innerlink?url=${away}/`, inBrowser(`${away}/`)],
  ["a target: innerlink to a page of ours", "AdUrlAdpter://innerlink?url=http://nimbra.localhost/errorTips.html"],
  ["a target: lettrio", `AdUrlAdpter://lettrio?url=${server}/x`, asDocument(`${server}/x`, `${server}/x`)],
  ["a target: lettrio on another host", `AdUrlAdpter://lettrio?url=${away}/x`, inBrowser(`${away}/x`)],
  ["a target: window", "AdUrlAdpter://window?win=other&page=feedback", inWindow("feedback")],
  ["a target: window that is none for links", "AdUrlAdpter://window?win=other&page=crashed"],
  ["a target that every object has", "AdUrlAdpter://constructor?url=a"],
];
// Every link goes in as from a message, on a page in a small window.
test.each(links)("%s: %s", async (_what, link, opened) => {
  const page = await openPage();
  await page.schemaAdpterUtils.handleLink(link);
  await flushPromises();
  // Compares the whole list, so a second window or an extra call to the browser fails the case as
  // well.
  expect(page.opened()).toEqual(opened === undefined ? [] : [opened]);
  // The token may appear in the call that opens the administration unseen, and in no other, log
  // entries sent over the bridge included.
  const said = page.bridge.sent.filter(([channel]) => !channel.includes("openUnseen"));
  expect(JSON.stringify(said)).not.toContain("secret");
});

test("the member is told of a link that can't be opened", async () => {
  const page = await openPage();
  await page.schemaAdpterUtils.handleLink("file:///etc/passwd");
  await flushPromises();
  // `globalThis` is needed because the constant `document` above hides the page's own.
  expect(globalThis.document.body.textContent).toContain("打开失败");
});

// First the setting sends the document straight to the browser; then, with the setting off, a
// window is tried and rejects.
test("a document goes to the browser while there are no windows for it, and when its window fails", async () => {
  const page = await openPage();
  page.store.commit("updateOpenDocWithExternal", true);
  await page.schemaAdpterUtils.handleLink(server + document);
  page.store.commit("updateOpenDocWithExternal", false);
  await page.schemaAdpterUtils.handleLink(`${server}${document}-broken`);
  // Three calls for two links: the middle one is the failed attempt, and the last has the same
  // address as it.
  expect(page.opened()).toEqual([
    inBrowser(server + document),
    asDocument("w2_1-broken", `${server}${document}-broken`),
    inBrowser(`${server}${document}-broken`),
  ]);
});

test("messages get none of what notices alone may do", async () => {
  // In the main window nothing is passed on, so a refusal can't be mistaken for a message sent
  // elsewhere.
  const page = await openPage({ face: "nimbra", isMainWindow: true });
  const before = { "nimbra-banner": { visible: true } };
  page.store.commit("updateAdStatusMap", before);
  // The last link has a target that messages may use, but `withAdEvent` asks for a change of
  // notices as well, and so the whole link is refused.
  for (const link of [
    "AdUrlAdpter://createspace?party_id=1",
    "AdUrlAdpter://toast?message=hello",
    "AdUrlAdpter://adevent?eventType=banner&visible=0",
    `AdUrlAdpter://link?url=${away}&withAdEvent=1&eventType=banner&visible=0`,
  ])
    await page.schemaAdpterUtils.handleLink(link);
  // With `visible=0` let through, the banner would now be hidden.
  expect(page.store.state.advert.adStatusMap).toEqual(before);
  expect(window.document.body.textContent).not.toContain("hello");
});

test("notices lead to a place of the main window, make a space and say something, as text alone", async () => {
  const { renderUrlSchemaAdpter, app } = await openPage({ face: "nimbra", isMainWindow: true });
  const heard: unknown[] = [];
  // Has to be the bus the adapter emits on; with another one, or none, `heard` would stay empty.
  const bus = app.runWithContext(() => inject(busKey));
  bus?.on("leftbar_clickSpaceFormAdpterEvent", (entry) => heard.push(entry));
  bus?.on("leftbar_createSpaceFormAdpterEvent", ({ party_id }) => heard.push(party_id));
  // `to` may come as JSON, here in encoded quotes; "elsewhere" is no known entry and must not be
  // heard.
  const links = ["router?to=%22recentSpace%22", "router?to=elsewhere", "createspace?party_id=1", "toast?message=%3Cimg%3E"];
  for (const link of links) await renderUrlSchemaAdpter.handle(`AdUrlAdpter://${link}`, "nimbra");
  await flushPromises();
  expect(heard).toEqual(["recentSpace", "1"]);
  // Finding "<img>" in the text shows that it was not turned into an element.
  expect(window.document.querySelector(".nb_notes")?.textContent).toContain("<img>");
});

// The counterpart of the cases from messages: there the same template link loses its place, and an
// inner link goes to the browser.
test("a notice names the folder in which a document is made, and shows a page in a window of ours", async () => {
  const { renderUrlSchemaAdpter, opened } = await openPage();
  await renderUrlSchemaAdpter.handle(`AdUrlAdpter://window?${templateStore}`, "nimbra");
  await renderUrlSchemaAdpter.handle(`AdUrlAdpter://innerlink?url=${away}/`, "nimbra");
  expect(opened()).toEqual([
    ["openLettrioTmlStore", { query: { focusTab: "doc", spaceId: "s", folderId: "f" } }],
    ["getOrOpenInnerBrowser", { url: `${away}/` }],
  ]);
});

test("notices of small windows act in the main window", async () => {
  // The default place is a small window with the face "nimbra", and a toast is passed on for that
  // face alone.
  const { renderUrlSchemaAdpter, messages } = await openPage();
  const links = ["router?to=recentSpace", "createspace?party_id=1", "toast?message=a"].map((rest) => `AdUrlAdpter://${rest}`);
  for (const link of links) await renderUrlSchemaAdpter.handle(link, "nimbra");
  // The address arrives unchanged and in order, with the face, so that the main window can handle
  // it as if clicked there.
  expect(messages).toEqual(links.map((link) => ["MSG_WINDOW_HANDLE_URL_ADPTER", link, "nimbra"]));
});
