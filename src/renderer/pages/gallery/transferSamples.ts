/*
 * Supplies made-up transfers in two shapes: missions, one for each file, and operations, which sum
 * up a running job. Both start from common defaults that each entry overrides where it differs.
 */
import { UploadError } from "@/common/constants/MissionErrorCode";
import { TransformSubState as State } from "@/common/constants/fileItem";
import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import type { MissionRecord } from "@/common/contract/missionManager";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/**
 * `more` is spread last and so wins over the defaults. The id also sets the age: mission 4 was
 * sent four hours before this module was loaded.
 */
const mission = (
  fileItemId: number,
  name: string,
  transformSubState: number,
  more: Partial<MissionRecord> = {},
): MissionRecord => ({
  fileItemId,
  fileItemRemoteId: `f${fileItemId}`,
  roomId: "s",
  parentId: "s",
  name,
  size: 1e9,
  localPath: `/drive/${name}`,
  versionState: 1,
  transformState: 1,
  transformSubState,
  syncByteCount: 0,
  signingProgress: 0,
  speed: 0,
  transmitTime: Date.now() / 1000 - fileItemId * 3_600,
  transmitErrorCode: 0,
  isClientUpload: true,
  isSaveAsMission: false,
  isP2PDownloading: false,
  ...more,
});

/**
 * Of 1e9 bytes the first has 6.2e8, so it stands at 62%. The leading ids run 4, 3, 2, 1, 5, so the
 * order here is not that of the times. The 120 finished ones take ids 6 to 125.
 */
export const missions: readonly MissionRecord[] = [
  mission(4, "发布会视频（终剪）.mp4", State.Downloading, { syncByteCount: 6.2e8, speed: 2.1e6 }),
  mission(3, "固件交付包 2.8.1.tar.gz", State.Uploading, { syncByteCount: 1.8e8, speed: 1.1e6 }),
  mission(2, "现场照片 杭州产线 03.jpg", State.UploadPending),
  mission(1, `${longName}.step`, State.UploadFail, { transmitErrorCode: UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION }),
  mission(5, "供应商合同（盖章扫描件）.pdf", State.DownloadCancel),
  ...Array.from({ length: 120 }, (_, at) => mission(at + 6, `手持终端需求说明书 v${at}.docx`, State.UploadSuccess)),
];

/**
 * Has to be spread first in each entry, or its download type would replace the move and the
 * upload.
 */
const running = { operateType: OPERATE_TYPE.DOWNLOAD, fileStatus: OPERATION_STATUS.ACTION, fileType: 2, showProgress: true };

/**
 * `percent` is a fraction in a string, "0.34" for 34%. The move has none, though `showProgress` is
 * true.
 */
export const operations: readonly OperationRecord[] = [
  {
    ...running,
    id: 1,
    operateTitle: "正在下载 [3/12]",
    fileName: "发布会视频（终剪）.mp4",
    fileCount: 12,
    fileTitle: "",
    percent: "0.34",
  },
  {
    ...running,
    id: 2,
    operateType: OPERATE_TYPE.MOVE,
    operateTitle: "正在移动",
    fileType: 1,
    fileName: longName,
    fileCount: 48,
    fileTitle: "",
  },
  {
    ...running,
    id: 3,
    operateType: OPERATE_TYPE.UPLOAD,
    fileStatus: OPERATION_STATUS.FAIL,
    operateTitle: "",
    fileName: "整机装配图.step",
    errorCode: UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION,
    fileCount: 3,
    fileTitle: "",
    percent: "0.34",
  },
];
