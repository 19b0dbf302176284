/*
 * Turns failed transfers and the shell's word of a full disk into one alert at a time. Both go
 * through `tell`, where `isTold` shuts the gate until ten seconds have passed without a further
 * failure. Codes that the map does not know are passed over.
 */
import { onScopeDispose } from "vue";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

type Alert = { readonly title: string; readonly message: string; readonly confirmButtonText?: string };

const fullDisk: Alert = {
  title: "磁盘空间不足",
  message: "电脑磁盘空间不足，可能引起程序运行错误，请尝试清理磁盘空间",
  confirmButtonText: "确定",
};

/** By the code of the failed transfer. */
const fullAlerts: ReadonlyMap<number, Alert> = new Map([
  [
    UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP,
    {
      title: "操作失败",
      message: "当前企业容量使用已达上限，联系企业管理员（一般为公司IT或行政负责人）付费扩容后可继续操作",
    },
  ],
  [
    UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON,
    {
      title: "操作失败",
      message:
        "你上传的文件容量已达企业管理员分配上限，删除部分文件或联系企业管理员（一般为公司IT或行政负责人）分配更多容量后可继续操作",
    },
  ],
  [
    UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY,
    { title: "上传失败", message: "Nimbra文件所在的系统磁盘容量已满，释放磁盘容量后可继续上传" },
  ],
  [DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL, fullDisk],
]);
const quietMs = 10_000;

/** Tells the member that there is no room for more, on this machine or on the server. */
export function useFullAlerts(): void {
  const { EventsCenter } = usePlatform();
  const { alert } = useMessages();

  let isTold = false;
  let quietTimer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(quietTimer));

  /** Once, whoever finds no room and however long they go on failing. */
  async function tell(texts: Alert | undefined): Promise<void> {
    if (!texts) return;
    if (isTold) {
      // No timer means that the alert is still pending, and its end will start the wait. Later
      // failures start it afresh: with the wait begun at 0 s and a failure at 6 s, the gate opens
      // at 16 s.
      if (quietTimer !== undefined) keepQuiet();
      return;
    }
    // Set before the await, since the loop over missions does not wait and a second one would open
    // its own alert.
    isTold = true;
    await alert({ confirmButtonText: "确认", ...texts });
    keepQuiet();
  }
  function keepQuiet(): void {
    clearTimeout(quietTimer);
    quietTimer = setTimeout(() => {
      isTold = false;
      // Were it left set, a failure during the next alert would start the wait too early.
      quietTimer = undefined;
    }, quietMs);
  }
  useShellEvent(EventsCenter.missionError, (_event, missions) => {
    for (const { transmitErrorCode } of missions) void tell(fullAlerts.get(transmitErrorCode));
  });
  useShellEvent(EventsCenter.insufficientDiskSpace, () => void tell(fullDisk));
}
