import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Browser, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { documentAddressOf, type DocumentPage } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { DriveClient, LinkClient } from "../clients.fixture";
import { startStandins, type Standins } from "../index";

/**
 * What `params` holds depends on the method: `getAll` has a query and a flag for returning
 * records, `deleteAndWrite` has conditions and then records, and `set` has records first.
 */
type StoreRequest = { readonly method: string; readonly params: readonly any[] };

let folder: string;
let standins: Standins;
let browser: Browser;
let drive: DriveClient;
let vid: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-page-"));
  standins = await startStandins({ profile: folder });
  const link = await LinkClient.open(standins.file);
  drive = await DriveClient.signIn(link);
  link.close();
  vid = drive.cookies["nimbra_uin"] ?? "";
  // playwright-core brings no browser along, so an installed one is named. Chromium won't start as
  // root while its sandbox is on.
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
});
afterAll(async () => {
  await browser.close();
  await standins.close();
  rmSync(folder, { recursive: true });
});

/** As the program's own store answers. */
function answerFrom(store: Map<string, unknown>, { method, params: [first, second] }: StoreRequest): unknown {
  // `first._conditions` is evaluated whatever the method, so `first` must always be there. "set"
  // isn't a key of this object and ends with no conditions, hence it deletes nothing.
  const conditions = { getAll: first._conditions, deleteAndWrite: first }[method] ?? [];
  // Type 4 wants the exact key, and every other type a prefix: `lower` "doc1" matches "doc1.text"
  // too.
  const isMeant = (key: string): boolean =>
    conditions.some(({ type, value }: any) => (type === 4 ? key === value : key.startsWith(value.lower)));
  const found = [...store].filter(([key]) => isMeant(key));
  if (method === "getAll") return second ? found.map(([key, value]) => ({ key, value })) : [];
  // Deleting comes before writing, so a new record survives even if its own key meets the
  // conditions.
  for (const [key] of found) store.delete(key);
  for (const { key, value } of method === "set" ? first : second) store.set(key, value);
  return undefined;
}

/** The page as the program shows it, with what is kept on this machine. */
async function openPage(shown: DocumentPage, store = new Map<string, unknown>()): Promise<Page> {
  // Cookies don't pass from one context to the next, so whatever a second page still knows must
  // come from `store`.
  const context = await browser.newContext({ ignoreHTTPSErrors: true });
  const { nimbra_admin_address: host, nimbra_admin_port: port } = drive.server;
  const url = documentAddressOf(`https://${host}:${port}`, shown);
  // The map stays in the test process and outlives the page; only requests and answers cross over
  // to the browser.
  await context.exposeFunction("askStore", (request: StoreRequest) => answerFrom(store, request));
  await context.exposeFunction("signIn", async () => {
    const session = await drive.ask<Record<string, unknown>>("doc/login", { kind: "scrivo" });
    const cookies = ["scrivo_sid", "scrivo_vid"].map((name) => ({ name, value: String(session[name]), url }));
    // The cookies must be set before `signIn` returns, because the page asks for the document as
    // soon as `docLogin` calls back.
    await context.addCookies(cookies);
    return { scrivo_vid: String(session["scrivo_vid"]) };
  });
  // An init script runs before the page's own scripts, and again on every reload, so the page
  // finds the bridge from its first line.
  await context.addInitScript(() => {
    const { askStore, signIn } = globalThis as any;
    (globalThis as any).DocPreloadBridge = {
      docLogin: async (done: (session: object) => void) => done(await signIn()),
      hideLoading: () => {},
      reportInitTime: () => {},
      // Keeps the page's callback in a global, through which a test can announce that the network
      // is back.
      networkChange: (tell: unknown) => ((globalThis as any).tellNetwork = tell),
      urlChange: () => {},
      invokeNativeLevelDB: async (request: object, done: (answer: object) => void) => done({ result: await askStore(request) }),
    };
  });
  const page = await context.newPage();
  await page.goto(url);
  return page;
}

test("what is typed while the service is away stays on the machine, and goes up with what a colleague has written", async () => {
  const { control } = standins;
  const fileId = await control.addFile(vid, `d.${vid}.c`, "计划", { kind: EntryType.kEntryWordV2 });
  const docId = `w2_${fileId.slice(fileId.lastIndexOf(".") + 1)}`;
  const [colleague] = (await control.members()).filter((member) => member.vid !== vid);
  const store = new Map<string, unknown>();
  const text = (): Promise<string> => control.documentText(docId);

  const first = await openPage({ page: "document", kind: "word", id: docId }, store);
  // Matches only once the page allows typing, so the click waits for the text and the right to
  // edit.
  const sheet = first.locator("#content-container[contenteditable=plaintext-only]");
  await sheet.click();
  await first.keyboard.type("one");
  await first.keyboard.press("Enter");
  await first.keyboard.type("two");
  await expect.poll(text).toBe("one\ntwo");
  // The page will send this change again under the same id, and "!" must still stand in the text
  // only once.
  await control.misbehave({ peer: "drive", name: "doc/scrivo/save", misdeed: { kind: "lost" }, times: 1 });
  await first.keyboard.type("!");
  await expect.poll(text).toBe("one\ntwo!");
  // From here neither saving nor reading works until `behave` is called, so what is typed next can
  // only reach the store.
  await control.misbehave({ peer: "drive", name: "doc/scrivo/save", misdeed: { kind: "cut" } });
  await control.misbehave({ peer: "drive", name: "doc/scrivo/getcontent", misdeed: { kind: "cut" } });
  await first.keyboard.type(" three");
  // Closing before the store has the words would lose them, as nothing else holds them.
  await expect.poll(() => JSON.stringify([...store])).toContain("three");
  await first.context().close();
  // The colleague writes on top of the text the service has, which lacks " three".
  await control.editDocument(colleague?.vid ?? "", docId, "zero\none\ntwo!");

  const second = await openPage({ page: "document", kind: "word", id: docId }, store);
  await expect.poll(() => second.locator("#content-container").textContent()).toBe("one\ntwo! three");
  await control.behave();
  // Makes the page refresh now instead of waiting for its next retry.
  await second.evaluate(() => (globalThis as any).tellNetwork(true));
  // " three" was typed at 8, the end of "one\ntwo!". The colleague's "zero\n" put five characters
  // before it, so it now belongs at 13.
  await expect.poll(text).toBe("zero\none\ntwo! three");
  await expect.poll(() => second.locator("#content-container").textContent()).toBe("zero\none\ntwo! three");
  // Once everything has arrived, the page drops its kept edits, and their key disappears.
  await expect.poll(() => JSON.stringify([...store.keys()])).not.toContain("edits");
  await second.context().close();
});

test("a sheet has its cells, and a colleague's change shows", async () => {
  const { control } = standins;
  const fileId = await control.addFile(vid, `d.${vid}.c`, "表", { kind: EntryType.kEntryExcelV2 });
  const docId = `e2_${fileId.slice(fileId.lastIndexOf(".") + 1)}`;
  // A line is a row and a tab parts the cells: "a" and "b" above, "c" below.
  await control.editDocument(vid, docId, "a\tb\nc");
  const page = await openPage({ page: "document", kind: "excel", id: docId });
  const cell = page.locator("tr:nth-child(2) td:nth-child(3)");
  // Wait until the text stands before clicking, so that the cell typed into belongs to the loaded
  // sheet.
  await expect.poll(() => page.locator("td").first().textContent()).toBe("a");
  await cell.click();
  await page.keyboard.type("d");
  // Row two had only "c". Typing in its third cell fills the gap with an empty one, hence two tabs
  // before "d".
  await expect.poll(() => control.documentText(docId)).toBe("a\tb\nc\t\td");
  await control.editDocument(vid, docId, "A\tb\nc\t\td");
  await expect.poll(() => page.locator("td").first().textContent()).toBe("A");
  await page.context().close();
});

test("a form is made in its folder, takes answers, and shows them to who has made it", async () => {
  const { control } = standins;
  const spaceId = await control.addSpace(vid, "收集");
  // Reaches `formcol/create` as a string of JSON; equal ids put the form at the top of the space.
  const extraData = JSON.stringify({ space_id: spaceId, father_id: spaceId });
  const page = await openPage({ page: "newForm", extraData, options: { templateId: "tpl_3_信息收集_0" } });
  await page.getByLabel("标题").fill("团建");
  await page.getByRole("button", { name: "发布" }).click();
  await page.getByLabel("姓名").fill("王磊");
  await page.getByRole("button", { name: "提交" }).click();
  await expect.poll(() => page.locator("form").textContent()).toContain("已提交");
  const [form] = await control.filesOf(vid, spaceId);
  expect(form?.name).toBe("团建");
  const formId = `c2_${form?.id.slice(form.id.lastIndexOf(".") + 1)}`;
  // Fields left blank are sent as empty strings, so each answer keeps the position of its
  // question.
  expect(await control.formAnswers(formId)).toEqual([{ vid, answers: ["王磊", "", ""] }]);
  await page.reload(); // who has made it reads them there
  await page.getByRole("cell", { name: "王磊", exact: true }).waitFor();
  await page.context().close();
});
