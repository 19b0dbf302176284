/*
 * Sets up the preview page with a folder of made-up files and the answers that list it. `rows` is
 * the shared state: the window commits the row at index 4 to the store as the current file, and
 * `previewAnswers` gives the same rows back as ids and as a file list. The commit happens in the
 * setup, before `Preview` is first rendered.
 */
import { defineComponent, h } from "vue";
import type { FileRow } from "@/common/contract/fileRow";
import { firstFocusView } from "@/common/store/modules/folder";
import { formatFile } from "@/renderer/items/formatFile";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import { picture } from "@/renderer/pages/gallery/widgets/sampleFiles";
import Preview from "@/renderer/pages/preview/Preview.vue";
import { useStore } from "@/renderer/platform/useStore";

const nowS = Math.floor(Date.now() / 1000);
const names = [
  "Prüfbericht Akku-Modul (TÜV) – Freigabe 2026-06-12, zweite Fassung.pdf",
  "Quarterly Review.pptx",
  "发布会视频（终剪）.mp4",
  "成本核算 2026Q3.xlsx",
  `${longName}.step`,
  "现场照片 杭州产线 03.jpg",
  "手持终端需求说明书 v2.3.docx",
];
/**
 * The index drives the fields: at 4, the long `.step` name, the row gets `local_id` 5, `file_id`
 * "preview4", a change 360,000 s ago and a creation 800,000 s ago.
 */
const rows = names.map((name, at) => {
  const ids = { local_id: at + 1, file_id: `preview${at}`, father_id: "preview", space_id: "5" };
  const thumb = /mp4|jpg/.test(name) ? picture("#9ab8c9") : "";
  const times = { mtime: nowS - at * 90_000, ctime: nowS - at * 200_000 };
  const by = { update_vid: "1", update_name: "林晨曦", use_by_external: at === 4 };
  return { ...ids, ...times, ...by, name, thumb, file_type: 2, size: "222298112" } as Partial<FileRow> as FileRow;
});

/** A file with the longest of names, which no viewer shows, in its list. */
export const previewWindow = defineComponent(() => {
  // These ids must agree with `space_id` and `father_id` in `rows`.
  const normalSpace = { curSpaceId: "5", previewParentId: "preview", previewFileId: "", curSpaceSortType: "" };
  useStore().commit("file_updatePreviewContext", {
    curPreviewType: "normalSpace",
    curPreviewFrom: "nimbra",
    curPreviewFile: formatFile(rows[4]!),
    curFocusView: { ...firstFocusView, normalSpace },
    globalSearchKeyword: "",
    searchFolderId: "",
    searchRoomId: "",
    searchContactVid: "",
  });
  return () => h(Preview);
});

export const previewAnswers = {
  "FileListFetcher.listFileRemoteIdByParentIdAndCondition": () => rows.map(({ file_id }) => file_id),
  "FileListFetcher.listFileInDirByOrderTypeAndFilterType": () => ({ fileList: rows }),
};
