/*
 * Makes the sample files that the gallery's lists and dialogs show. `file` numbers each one
 * through a shared counter and derives id, size and time from that number, so the order of the
 * calls decides these values. `picture` draws a small image as a data address, used here as a
 * thumbnail.
 */
import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";

const { Not_Synced_Download, Not_Synced_Upload, Synced_UpToDate, Synced_OutOfDate } = VersionState;
const { Downloading, DownloadPending, DownloadFail, UploadSigning, Uploading, Idle } = TransformSubState;

/**
 * The markup must be encoded: a raw `#` from a colour such as "#9ab8c9" would start the fragment
 * of the address and cut off the picture.
 */
export const picture = (colour: string): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="156" height="104"><rect width="156" height="104" fill="${colour}"/><circle cx="110" cy="36" r="20" fill="#f2d16b"/></svg>`)}`;

const now = Math.floor(Date.now() / 1000);
/**
 * Raised before use, so the first file is 1. Putting a new file in the middle changes the id, size
 * and time of those after it.
 */
let count = 0;
/**
 * The powers spread the values widely. File 1 has 1 KB and is a minute old, file 3 has 2,187 KB
 * and is 243 minutes old, and file 16 reaches 256 GB and about two years. `fields` comes last and
 * overrides any default.
 */
const file = (name: string, fields: Partial<UIFileItem> = {}): UIFileItem => {
  const fileItemId = ++count;
  return {
    id: `sample${fileItemId}`,
    fileItemId,
    name,
    type: 2,
    size: String(fileItemId ** 7 * 1024),
    lastUpdateTime: now - fileItemId ** 5 * 60,
    updateVid: "1",
    updateName: "李文博",
    thumbFileId: "",
    relativePath: "产品研发资料库/手持终端/会议纪要",
    versionState: Not_Synced_Download,
    transformState: TransformState.Idle,
    transformSubState: Idle,
    progress: 0,
    formatSpeed: "12 MB",
    isHerit: true,
    ...fields,
  } as UIFileItem;
};

/** One of each state. */
export const sampleFiles: readonly UIFileItem[] = [
  file("会议纪要", { type: 1, versionState: Synced_UpToDate }),
  file("原始数据", { type: 1, isHerit: false }),
  file("对外发布", { type: 1, isOutSide: true }),
  file("Prüfbericht Akku-Modul (TÜV) – Freigabe 2026-06-12, zweite Fassung.pdf", { versionState: Synced_UpToDate }),
  file("Quarterly Review.pptx", { transformSubState: Downloading, progress: "40" }),
  file("供应商合同（盖章扫描件）.pdf", { transformSubState: DownloadFail }),
  file("发布会视频（终剪）.mp4", { transformSubState: Downloading, progress: "55", thumbFileId: picture("#263a6b") }),
  file("整机装配图.step", { transformSubState: Downloading, progress: "20", isP2PDownloading: true }),
  file("固件交付包 2.8.1.tar.gz", { transformSubState: DownloadPending }),
  file("成本核算 2026Q3.xlsx", { versionState: Synced_UpToDate }),
  file("手持终端需求说明书 v2.3.docx", { versionState: Synced_UpToDate }),
  file("现场照片 杭州产线 03.jpg", { versionState: Synced_UpToDate, thumbFileId: picture("#9ab8c9") }),
  file("用户访谈记录.docx", { versionState: Synced_OutOfDate, transformSubState: DownloadFail, isOutSide: true }),
  file("待上传.zip", { versionState: Not_Synced_Upload, transformSubState: UploadSigning, signingProgress: 30 }),
  file("正在上传.psd", { versionState: Not_Synced_Upload, transformSubState: Uploading, progress: "70" }),
  file("季度计划", { type: 20 }),
];
