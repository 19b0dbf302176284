/*
 * Drives a mounted files page with made-up mouse and drag events and checks which moves are asked
 * of the fake service. `openDrag` gives all events of a test one transfer object, so a drop reads
 * what the dragstart before it wrote. A drag needs its mousedown first, because the page notes at
 * the press what is taken along.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { folderType, openFilesOnView, rowIn } from "@/renderer/files/filesOnView.fixture";

const rows = [rowIn("hub 1", folderType), rowIn("target 2", folderType), rowIn("a3.txt"), rowIn("b4.txt")];

/** Happy DOM has no drags: only what the page reads of them. */
function createTransfer() {
  const data = new Map<string, string>();
  return {
    // Types are kept in lower case, as browsers do: "nb_moveFileIds" is listed as
    // "nb_movefileids", and either spelling finds it.
    setData: (type: string, text: string) => data.set(type.toLowerCase(), text),
    getData: (type: string) => data.get(type.toLowerCase()) ?? "",
    setDragImage: () => {},
    get types() {
      return [...data.keys()];
    },
  };
}

async function openDrag(fields: Parameters<typeof openFilesOnView>[1] = {}) {
  const opened = await openFilesOnView(rows, fields);
  const dataTransfer = createTransfer();
  const nameOf = (name: string) => opened.row(name).querySelector("[data-name]");
  /** The browser may still name what lay under the pointer before the list has scrolled. */
  const fire = async (type: string, name: string, named = name) => {
    const event = Object.assign(new MouseEvent(type, { bubbles: true, cancelable: true }), { dataTransfer });
    // `name` is what really lies at the point, while `named` is the row that the event claims as
    // its target.
    document.elementFromPoint = () => nameOf(name);
    nameOf(named)?.dispatchEvent(event);
    await flushPromises();
  };
  // An entry is the method followed by its arguments; the second argument is skipped, which leaves
  // pairs of ids and target.
  const moved = () => opened.asked.flatMap(([method, ids, , target]) => (method === "move" ? [[ids, target]] : []));
  return { ...opened, dataTransfer, fire, moved };
}

test("the chosen files go into the folder on which they are dropped, which itself stays", async () => {
  const { page, file, fire, moved, row, store } = await openDrag();
  page.selection.selectFilesSimple([file("a3.txt"), file("target 2"), file("b4.txt")]);
  await fire("mousedown", "a3.txt");
  await fire("dragstart", "a3.txt");
  expect(store.state.folder.fileListStatus).toBe("drag");
  await fire("dragover", "hub 1");
  expect(row("hub 1").className).toContain("fileList_item_Drop");
  await fire("drop", "hub 1");
  expect(moved()).toEqual([[["id-a3.txt", "id-target 2", "id-b4.txt"], "id-hub 1"]]);
  expect(store.state.folder.fileListStatus).toBe("normal");
});

test("when the list has scrolled below a pointer that rests, the folder that is there now is marked, and takes the files", async () => {
  const { fire, moved, row } = await openDrag();
  await fire("mousedown", "a3.txt");
  await fire("dragstart", "a3.txt");
  await fire("dragover", "hub 1");
  // No dragover follows the scroll, so the mark has to come from looking again at the resting
  // point.
  await fire("scroll", "target 2");
  expect(row("target 2").className).toContain("fileList_item_Drop");
  await fire("drop", "target 2", "hub 1");
  expect(moved()).toEqual([[["id-a3.txt"], "id-target 2"]]);
});

test("what another page drags under the same name moves nothing, nor does a drop on a file", async () => {
  const { dataTransfer, fire, moved, store, button } = await openDrag();
  store.commit("folder_updateFileHubInfo", { path: "id-b4.txt" });
  // The ids are real, but no window has announced them, so `findAnnounced` yields nothing.
  dataTransfer.setData("nb_moveFileIds", JSON.stringify(["id-a3.txt"]));
  await fire("drop", "target 2");
  await fire("mousedown", "b4.txt");
  await fire("dragstart", "b4.txt");
  await fire("drop", "a3.txt");
  expect([moved(), button("仍要移动")]).toEqual([[], undefined]);
});

/**
 * `want` holds the number of moves asked and the hub path afterwards. A refused move still counts
 * as 1, but the path is cleared only when the move succeeds.
 */
const answers = [
  { button: "取消", refuses: false, want: [0, "id-hub 1"] },
  { button: "仍要移动", refuses: false, want: [1, ""] },
  { button: "仍要移动", refuses: true, want: [1, "id-hub 1"] },
];
test.each(answers)("moving the folder for large files: $button, refused: $refuses", async ({ button, refuses, want }) => {
  const opened = await openDrag({
    refused: refuses ? "move" : "",
  });
  const { store, fire, moved } = opened;
  store.commit("folder_updateFileHubInfo", { path: "id-hub 1" });
  await fire("mousedown", "hub 1");
  await fire("dragstart", "hub 1");
  await fire("drop", "target 2");
  opened.button(button)?.click();
  await flushPromises();
  expect([moved().length, store.state.folder.filehubPath]).toEqual(want);
});
