/*
 * Tests the import of local files through the real component, with a server, an open dialog and a
 * clock that the tests control. The helper importing mounts the page, answers the dialog with the
 * chosen files and starts the import. A test then sets how an import ends, presses buttons by
 * their label and moves the clock on to the next status question. What it checks is the text of
 * the page, the names that were sent to the server and the ids reported as imported.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { defineComponent, h, shallowRef } from "vue";
import DocumentImport from "@/renderer/pages/lettrio/import/DocumentImport.vue";
import type { ImportHandle } from "@/renderer/pages/lettrio/parts";
import { openTestPage } from "@/renderer/testPage.fixture";

// The import pauses by setTimeout and measures its time limit by performance.now, so both must
// follow the same fake clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] }));

type Chosen = { readonly path: string; readonly size: number };

/** A server that has each import run until `ends` says how it has ended: "" well, else why not. */
async function importing(chosen: readonly Chosen[], { refusesToCancel = false } = {}) {
  const ends = new Map<string, string>();
  const begun: string[] = [];
  // Gets the file name back from the import's id, which is the path, a time and a random part:
  // "/home/a.txt.1700000000000.k3f9" gives "a.txt".
  const nameOf = (id: string): string => /([^/]+?)\.\d+\.\w+$/.exec(id)?.[1] ?? "";
  const handle = shallowRef<ImportHandle>();
  const imported: string[] = [];
  const page = defineComponent(
    () => () => h(DocumentImport, { ref: handle, onImported: (ids: readonly string[]) => imported.push(...ids) }),
  );
  await openTestPage(page, {
    shell: { modules: { LettrioWindowController: { showOpenDialog: async () => JSON.stringify(chosen) } } },
    service(method, [asked]) {
      if (method === "DocManager.docImport") {
        const name = nameOf((asked as { id: string }).id);
        begun.push(name);
        return { docid: `w2_${name}`, taskid: name };
      }
      if (method === "DocManager.checkDocImportStatus") {
        const errmsg = ends.get(nameOf((asked as { id: string }).id));
        // No entry in ends means still running (1), "" means done (0), and any other text is a
        // failure (2) with that text as its reason.
        return { body: errmsg === undefined ? { status: 1 } : { status: errmsg ? 2 : 0, errmsg } };
      }
      if (method === "DocManager.cancelDocImport") return [{ docid: "", taskid: "", status: refusesToCancel ? 1 : 0 }];
      return undefined;
    },
  });
  handle.value?.importFileToLettrio();
  // Long enough for the dialog and the first upload, but shorter than the pause of 1,000 ms before
  // the first status question.
  await vi.advanceTimersByTimeAsync(100);
  // A little more than one pause, so a running import is asked for its status once.
  return { ends, begun, imported, second: () => vi.advanceTimersByTimeAsync(1_100) };
}

const text = (): string => (document.body.textContent ?? "").replaceAll(/\s+/g, " ");
async function click(name: string, within = ""): Promise<void> {
  const rows = [...document.querySelectorAll(within ? "li" : "body")].filter((row) => row.textContent?.includes(within));
  const buttons = rows.flatMap((row) => [...row.querySelectorAll("button")]);
  // Matches the beginning of the label, as more text may follow it. Of several matches the last in
  // the document is pressed.
  const found = buttons.findLast((one) => one.textContent?.trim().startsWith(name));
  expect(found, name).toBeDefined();
  found?.click();
  await vi.advanceTimersByTimeAsync(100);
}
const file = (name: string, size = 9): Chosen => ({ path: `/home/${name}`, size });

test("of several files one goes up at a time, and each that can't come says why and may be tried again", async () => {
  // 20,971,521 bytes is one more than 20 × 1024 × 1024. Among several files it is listed as failed
  // and never sent, so b.xls is the next to go up.
  const { ends, begun, imported, second } = await importing([file("a.txt"), file("large.docx", 20_971_521), file("b.xls")]);
  expect(begun).toEqual(["a.txt"]);
  await click("正在导入");
  expect(text()).toContain("暂不支持导入20M以上的文档");
  ends.set("a.txt", "文件已损坏");
  await second();
  expect(begun).toEqual(["a.txt", "b.xls"]);
  expect(text()).toContain("文件已损坏");
  ends.set("b.xls", "");
  await second();
  // The two failures are a.txt and large.docx; only the import that succeeded has been reported.
  expect([text(), imported]).toEqual([expect.stringContaining("导入完成，2 个文件失败"), ["w2_b.xls"]]);

  ends.set("a.txt", "");
  await click("重试", "a.txt");
  await second();
  expect(imported).toEqual(["w2_b.xls", "w2_a.txt"]);
});

test.each([
  { refusesToCancel: false, left: false },
  { refusesToCancel: true, left: true },
])("an import that is called off goes, unless the server refuses ($refusesToCancel)", async ({ refusesToCancel, left }) => {
  const { begun } = await importing([file("a.txt"), file("b.txt")], { refusesToCancel });
  await click("正在导入");
  await click("取消导入", "a.txt");
  await click("取消导入");
  // An import that was called off is given up only after its current pause, and then b.txt begins.
  // When the server refuses, a.txt is still running and b.txt goes on waiting.
  await vi.advanceTimersByTimeAsync(1_100);
  expect([text().includes("取消导入失败"), text().includes("a.txt")]).toEqual([left, left]);
  expect(begun).toEqual(left ? ["a.txt"] : ["a.txt", "b.txt"]);
});

test("files that wait for their turn go up when the window closes", async () => {
  // At the time of pagehide a.txt is under way and large.txt has already failed, so b.txt is the
  // only one still waiting to be sent.
  const { begun } = await importing([file("a.txt"), file("b.txt"), file("large.txt", 20_971_521)]);
  window.dispatchEvent(new Event("pagehide"));
  await vi.advanceTimersByTimeAsync(100);
  window.dispatchEvent(new Event("pageshow"));
  expect(begun).toEqual(["a.txt", "b.txt"]);
});

// A single file is checked right after the dialog, and a refusal leaves nothing to import. The
// eleven are small, so all of them count against the limit of ten.
test.each([
  { name: "one that is too large", chosen: [file("a.txt", 20_971_521)], says: "暂不支持导入20M以上的文档" },
  { name: "an empty one", chosen: [file("a.txt", 0)], says: "导入失败，请稍后重试" },
  { name: "one without a name", chosen: [file(".docx")], says: "导入失败，请稍后重试" },
  {
    name: "eleven",
    chosen: Array.from({ length: 11 }, (_one, index) => file(`${index}.txt`)),
    says: "暂不支持同时选择10个以上文件导入",
  },
])("of what can't be imported the member hears at once: $name", async ({ chosen, says }) => {
  const { begun } = await importing(chosen);
  expect([text(), begun]).toEqual([expect.stringContaining(says), []]);
});
