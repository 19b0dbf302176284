/*
 * Mounts the document editor in a test page, drives it by clicks, chosen files and switched texts,
 * and looks at what reached other windows, the browser and `onChange`. Uploads go to a fake
 * `Attachments`, which notes them in `sentTo` and lets them through once `way.free` resolves. Both
 * are shared by the whole module and not reset between tests. So the test that compares all of
 * `sentTo` has to run before those that send more files.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h, shallowRef } from "vue";
import DocEditor from "@/renderer/editor/DocEditor.vue";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import { chooseFiles, choosePictures, stubPictures } from "@/renderer/pictures.fixture";
import { openTestPage } from "@/renderer/testPage.fixture";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));
/** Where local files were sent. */
const sentTo = vi.hoisted(() => [] as string[]);
/**
 * An object around the promise, so that a test can put another one in its place: `send` reads
 * `way.free` anew at every call. Hoisted, because `vi.mock` is moved above the imports and its
 * factory would otherwise run before the variable exists.
 */
const way = vi.hoisted(() => ({ free: Promise.resolve() }));
vi.mock("@/renderer/editor/uploads/Attachments", () => ({
  Attachments: class {
    constructor(
      _server: string,
      private readonly owner: { readonly space_id: string },
    ) {}
    /**
     * Noted before the wait, so a test can tell that a file is on its way while it is still held
     * up. The answer, here the plain file name, becomes the file's id: that is why later tests
     * look for "c.pdf" and "d.pdf" among ids.
     */
    async send({ name }: File): Promise<string> {
      sentTo.push(`${this.owner.space_id}/${name}`);
      await way.free;
      return name;
    }
  },
}));

const file = { fileName: "a.pdf", fileType: "Nimbra", fileExt: "pdf", fileId: "a_f1", spaceId: "a", folderId: "a_d1" };
const document = {
  ...file,
  fileName: "表",
  fileType: "Lettrio",
  fileExt: "xls",
  fileId: "e2_1",
  fileUrl: "https://drive.test/x",
};
const link = (href: string) => ({ type: "text", text: href, marks: [{ type: "link", attrs: { href } }] });
/**
 * One of each way out of a text: a file of a known space, one of a space that the room check below
 * refuses, an online document, a person, a web link, and a link that would run a script. The
 * expected lists follow this order.
 */
const content = [
  { type: "fileField", attrs: file },
  { type: "fileField", attrs: { ...file, spaceId: "strange", fileUrl: "https://drive.test/cgi-bin/disk/s?k=1" } },
  { type: "fileField", attrs: document },
  { type: "mention", attrs: { uin: "1688850000000000001", character: "周雨桐" } },
  link("https://away.test/"),
  link("javascript:alert(1)"),
];

/** Reads a text in a window, and clicks on all that it holds. */
async function follow(isEditable: boolean) {
  // Calls to the main window, the document opener and the profile command land in one list, so
  // their order is compared too.
  const followed: unknown[] = [];
  const mainWindow = { send: async (...message: unknown[]) => void followed.push(message) };
  const doc = { type: "doc", content: [{ type: "paragraph", content }] };
  const record = { numToAttrib: [["document", JSON.stringify(doc)]] as const };
  const page = await openTestPage(() => h(DocEditor, { record, isEditable }), {
    shell: {
      modules: {
        loginAccount: { vid: "5", corpId: "8" },
        windowManager: { getMainWindow: async () => mainWindow as never },
        LettrioSchemaProtocolController: { openlettrio: async (shown) => void followed.push(["openlettrio", shown]) },
      },
      answers: { nimbra_message: async (name: string, { vid }: { readonly vid: string }) => void followed.push([name, vid]) },
    },
    // Only the space "strange" is refused, which sends its file to the browser by `fileUrl` and
    // not to the main window.
    service: (method, args) => (method === "RoomManager.checkRoomIdIsValid" ? { isValid: args[0] !== "strange" } : undefined),
  });
  // One click at a time, with its promises settled before the next, or the answers could mix and
  // the order in `followed` would be chance.
  for (const element of page.root.querySelectorAll<HTMLElement>(".nb_atom, a")) {
    element.click();
    await flushPromises();
  }
  // The web link comes last of those that open, so its arrival shows that the browser's list can
  // be read. In an editable text nothing is expected, and the poll passes at once.
  await expect.poll(() => page.bridge.sent.some(([, address]) => address === "https://away.test/") || isEditable).toBe(true);
  const inBrowser = page.bridge.sent.filter(([name]) => /openSchemeUrl/.test(name)).map(([, address]) => address);
  return { followed, inBrowser };
}

test("what stands in a text opens where it belongs, and no command of a colleague runs", async () => {
  const { followed, inBrowser } = await follow(false);
  expect(followed).toEqual([
    ["jumpToFilePosByOtherWindow", { topId: "a", id: "a_f1", folderid: "a_d1" }],
    ["openlettrio", { id: "e2_1", name: "表", url: "https://drive.test/x" }],
    ["halyx/viewProfile", "1688850000000000001"],
  ]);
  // The address beginning with `javascript:` was clicked as well, if it was drawn as a link at
  // all, and must not turn up here.
  expect(inBrowser).toEqual(["https://drive.test/cgi-bin/disk/s?k=1", "https://away.test/"]);
});

test("while somebody writes, a click only sets the caret", async () => {
  expect(await follow(true)).toEqual({ followed: [], inBrowser: [] });
});

test("a text is not saved while a chosen picture is still being read", async () => {
  const pictures = stubPictures();
  const changes: WrittenDocument[] = [];
  const onChange = (written: WrittenDocument): void => void changes.push(written);
  const { root } = await openTestPage(() => h(DocEditor, { isEditable: true, toolbar: "below", onChange }), {});
  choosePictures(root, "a.png");
  // Read without waiting: the count has to rise with the choice itself, or a text could be saved
  // in the moment before the picture is read.
  expect(changes.at(-1)?.uploads).toBe(1);
  await vi.waitFor(() => expect(pictures).toHaveLength(1));
  // A picture that can't be read must give its place in the count back, or the text could never be
  // saved again.
  pictures[0]?.onerror?.("");
  await vi.waitFor(() => expect(changes.at(-1)?.uploads).toBe(0));
});

test.each([
  { side: 300, isBroken: false, shows: "" },
  { side: 30_000, isBroken: true, shows: "hidden" },
])("a picture of $side points a side is on view only if a window can draw it", async ({ side, isBroken, shows }) => {
  const doc = { type: "doc", content: [{ type: "image", attrs: { src: "https://drive.test/a.png" } }] };
  const record = { numToAttrib: [["document", JSON.stringify(doc)]] as const };
  const { root } = await openTestPage(() => h(DocEditor, { record }), {});
  const picture = await vi.waitFor(() => root.querySelector<HTMLImageElement>(".nb_docEditor_picture") ?? expect.fail());
  // Hidden until its size is known, which is only after it has loaded.
  expect(picture.style.visibility).toBe("hidden");
  // The natural size is set by hand, then the load is announced. At 30,000 points a side the
  // picture stays hidden and its source is swapped for the empty `data:,`.
  Object.defineProperties(picture, { naturalWidth: { value: side }, naturalHeight: { value: side } });
  picture.dispatchEvent(new Event("load"));
  expect([picture.style.visibility, picture.getAttribute("src") === "data:,"]).toEqual([shows, isBroken]);
});

test("files that are brought along stand at the end of the text, which can be saved with them", async () => {
  const changes: WrittenDocument[] = [];
  const doc = { type: "doc", content: [{ type: "paragraph", content: [{ type: "text", text: "旧" }] }] };
  const record = { numToAttrib: [["document", JSON.stringify(doc)]] as const };
  const fileName = "b\u202egpj.exe"; // reads "bexe.jpg"
  const attached = [file, { ...file, fileName }] as never;
  const onChange = (written: WrittenDocument): void => void changes.push(written);
  const { root } = await openTestPage(() => h(DocEditor, { record, attached, isEditable: true, onChange }), {});
  // On view the sign that reverses the reading direction gives way to U+FFFD, so the true ending
  // .exe can be seen. The record keeps the name unaltered.
  await expect
    .poll(() => [...root.querySelectorAll(".ProseMirror > p")].map((line) => line.textContent))
    .toEqual(["旧", "a.pdfb\ufffdgpj.exe"]);
  // The files count as a change against the document that was opened, although nobody has typed.
  expect(changes.at(-1)?.isChanged).toBe(true);
  expect(JSON.stringify(changes.at(-1))).toContain(fileName);
});

test("a file goes to the space whose text is on view when it is brought", async () => {
  const spaceId = shallowRef("a");
  const editor = () => h(DocEditor, { spaceId: spaceId.value, keptAs: spaceId.value, isEditable: true, toolbar: "below" });
  const { root } = await openTestPage(editor, {});
  chooseFiles(root, "a.pdf");
  // Space and kept text change together, after the first file was chosen and before the second.
  // Each must go to the space that was on view at its own choice.
  spaceId.value = "b";
  await flushPromises();
  chooseFiles(root, "b.pdf");
  await vi.waitFor(() => expect(sentTo).toEqual(["a/a.pdf", "b/b.pdf"]));
});

test("a text that is given up takes its files along, also after the window was opened again", async () => {
  const dropped: string[] = [];
  const dropFiles = async (ids: readonly string[]): Promise<void> => void dropped.push(...ids);
  const changes: WrittenDocument[] = [];
  const onChange = (written: WrittenDocument): void => void changes.push(written);
  const isShown = shallowRef(true);
  const editor = () =>
    isShown.value && h(DocEditor, { spaceId: "a", keptAs: "a", isEditable: true, toolbar: "below", dropFiles, onChange });
  const { root } = await openTestPage(editor, {});
  chooseFiles(root, "c.pdf");
  await vi.waitFor(() => expect(changes.at(-1)?.record.text).toContain("c.pdf"));
  await vi.waitFor(() => expect(changes.at(-1)?.uploads).toBe(0));
  // The editor is taken down and put up again. Without the flush between, Vue would see both
  // changes in one go and keep the same editor.
  isShown.value = false;
  await flushPromises();
  isShown.value = true;
  const giveUp = await vi.waitFor(() => root.querySelector<HTMLElement>(".nb_docEditor_note button") ?? expect.fail());
  giveUp.click();
  await vi.waitFor(() => expect(dropped).toEqual(["c.pdf"]));
});

test("a file that arrives while another text is on view stands in its own, and goes with that", async () => {
  const keptAs = shallowRef("d");
  const dropped: string[] = [];
  const dropFiles = async (ids: readonly string[]): Promise<void> => void dropped.push(...ids);
  const changes: WrittenDocument[] = [];
  const onChange = (written: WrittenDocument): void => void changes.push(written);
  const editor = () =>
    h(DocEditor, { spaceId: "a", keptAs: keptAs.value, isEditable: true, toolbar: "below", dropFiles, onChange });
  const { root } = await openTestPage(editor, {});
  let arrive = (): void => {};
  // The promise runs its function at once, so `arrive` is the real resolver by the time a file is
  // chosen, and the upload hangs until it is called.
  way.free = new Promise((resolve) => (arrive = resolve));
  chooseFiles(root, "d.pdf");
  await vi.waitFor(() => expect(sentTo).toContain("a/d.pdf"));
  keptAs.value = "e";
  await flushPromises();
  // The upload ends while text "e" is on view. It may not show there, but has to be entered in
  // "d", where the file is found with its id after the switch back.
  arrive();
  await flushPromises();
  expect(root.textContent).not.toContain("d.pdf");
  keptAs.value = "d";
  await vi.waitFor(() => expect(root.querySelector(".nb_atom")?.getAttribute("data-fileid")).toBe("d.pdf"));
  expect(changes.at(-1)?.uploads).toBe(0);
  root.querySelector<HTMLElement>(".nb_docEditor_note button")?.click();
  await vi.waitFor(() => expect(dropped).toEqual(["d.pdf"]));
});
