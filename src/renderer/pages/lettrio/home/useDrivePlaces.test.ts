/*
 * Feeds `findDrivePlaces` a document together with the server's record or the locally stored rows,
 * and compares the paths that come out. The composable runs inside a mounted page, because it
 * needs the platform and the store.
 */
import { expect, test } from "vitest";
import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { formatSpace } from "@/renderer/items/formatSpace";
import { mine, space } from "@/renderer/pages/index/mainWindow.fixture";
import { useDrivePlaces } from "@/renderer/pages/lettrio/home/useDrivePlaces";
import { openTestPage } from "@/renderer/testPage.fixture";

const way = (...ids: string[]) => ({ pair_items: ids.map((id) => ({ id, name: `<${id}>` })) });
/**
 * A `time` other than 0 marks the record as told by the server; without it the stored rows are
 * asked instead.
 */
const told = (...items: object[]) => JSON.stringify({ items, time: "1" });
const link = storedRow("1", { space_id: "a", father_id: "a", file_type: 22, roomName: "空间 a" });
const original = storedRow("2", { space_id: "mine", father_id: "mine", file_type: 20, roomName: "我的文件" });

/**
 * In the first case x is the document itself, so the path ends at its folder d. "theirs" is
 * missing from the space list and gives no place. Creator "5" is the signed-in `vid`, which puts a
 * document without rows into the member's own space; "6" gives nothing.
 */
const cases = [
  { name: "what the server has told of it", docPathList: told(way("a", "d", "x")), want: ["Nimbra/<a>/<d>"] },
  { name: "not those of spaces that others have", docPathList: told(way("theirs", "x")), want: [] },
  { name: "the document before its links", stored: [link, original], want: ["Nimbra/我的文件", "Nimbra/空间 a"] },
  { name: "an own one that was put nowhere", creatorVid: "5", want: ["Nimbra/我的文件"] },
  { name: "a colleague's", creatorVid: "6", want: [] },
  { name: "an unreadable record", docPathList: "{", stored: [link], want: ["Nimbra/空间 a"] },
];
test.each(cases)("places of a document: $name", async ({ docPathList = "", stored = [], creatorVid = "", want }) => {
  let places!: ReturnType<typeof useDrivePlaces>;
  const Page = { setup: () => ((places = useDrivePlaces()), () => null) };
  const { store } = await openTestPage(Page, {
    service: (method): readonly FileRow[] | undefined => (method.endsWith("getDocPathListByDocId") ? stored : undefined),
    shell: { modules: { loginAccount: { corpId: "8", vid: "5" } } },
  });
  // Comes before the search, which checks the server's places against this list and finds the
  // member's own space in it.
  store.commit("folder_setSpaceList", { spaceList: [mine, space("a")].map((one) => formatSpace(one)) });
  const found = await places.findDrivePlaces({ doc_id: "w2_1", docPathList, creatorVid } as UIFileItem);
  expect(found.map(({ relativePath }) => relativePath)).toEqual(want);
});
