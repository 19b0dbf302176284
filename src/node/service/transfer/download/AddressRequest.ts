import { setTimeout as delay } from "node:timers/promises";
import { DownloadError, NimbraCGIError } from "@/common/constants/MissionErrorCode";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { Logger } from "@/common/logsink";
import { storageOrigin } from "@/common/packageFacts";
import { Vorlix_DownloadFunc, Vorlix_ReturnType } from "@/common/wire/files";
import { Vorlix_FileAuthFunc } from "@/common/wire/fileServices";
import { OperationCodes } from "@/common/wire/spaces";
import { disk, Vorlix_DownloadReq, Vorlix_FileAuthReq } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ContentAddress } from "@/node/service/transfer/download/StoredContent";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";
import type { Download } from "@/node/service/transfer/Download";

/** What becomes of rows whose file the server refuses. All take the server's file id. */
type RefusedFiles = Readonly<
  Record<"handleFileNotPermission" | "handleFileNotFound" | "handleDirIsOutOfDate", (fileId: string) => Promise<void>>
>;

type Refusal = { readonly message: string; readonly handle?: keyof RefusedFiles };

const refusals = new Map<number, Refusal>([
  [NimbraCGIError.NOT_PERMISSION, { message: "ERROR_NO_PERMISSION", handle: "handleFileNotPermission" }],
  [NimbraCGIError.FILE_NOT_FOUND, { message: "ERROR_FILE_DELETED", handle: "handleFileNotFound" }],
  [NimbraCGIError.FILE_EXPIRED, { message: "ERROR_FILE_EXPIRED", handle: "handleDirIsOutOfDate" }],
  [NimbraCGIError.FILE_SPAM, { message: "ERROR_SPAM" }],
]);

/** Any other answer is a trouble of the server's own, and may pass. */
export const isRefusedDownload = (ret: number): boolean => refusals.has(ret);

/** The member may not have the file, or there is none. */
export const isWithheld = (ret: number | undefined): boolean =>
  ret === NimbraCGIError.NOT_PERMISSION || ret === NimbraCGIError.FILE_NOT_FOUND;

const attempts = 3;
const pauseMs = 300;
/** A complete file waits for it. */
const mostConfirmMs = 5000;

/** Asks the drive server where a content is. */
export class AddressRequest {
  private readonly log = new Logger("node/service/AddressRequest");

  constructor(
    private readonly signIn: Pick<SignIn, "vid" | "corpId" | "rest">,
    private readonly getServer: () => Promise<AdminServerAddress>,
    private readonly refused: RefusedFiles,
  ) {}

  async send({ storeId, fileItemRemoteId: fileId }: Download, signal: AbortSignal): Promise<ContentAddress> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.ask(storeId, fileId, signal);
      } catch (error) {
        signal.throwIfAborted();
        const { ret, message } = error as { ret?: number; message: string };
        this.log.error("no download address:", { storeId, fileId, ret, message });
        const refusal = refusals.get(ret ?? 0);
        if (refusal?.handle) await this.refused[refusal.handle](fileId);
        if (refusal || attempt === attempts)
          throw new DownloaderError(refusal?.message ?? "ERROR_GET_URL", DownloadError.GET_URL_FAIL, ret);
        await delay(pauseMs, undefined, { signal });
      }
    }
  }

  /**
   * Storage gives a content to whoever has its address, also once the member may not have the file any more. Fails then, as `send` does. When
   * the server can't be asked, what has come counts. An address is asked for only when the right seems to be gone: the server may count each
   * as a download.
   */
  async confirm(mission: Download, signal: AbortSignal): Promise<void> {
    const patience = AbortSignal.any([signal, AbortSignal.timeout(mostConfirmMs)]);
    const mayDownload = await this.askRight(mission.fileItemRemoteId, patience).catch(
      ({ ret }: { readonly ret?: number }) => !isWithheld(ret),
    );
    if (!mayDownload) await this.send(mission, signal);
  }

  private async askRight(fileId: string, signal: AbortSignal): Promise<boolean> {
    const { vid, corpId: corp_id, rest } = this.signIn;
    const request = new Vorlix_FileAuthReq({ func: Vorlix_FileAuthFunc.kGetFileRoleInfo, vid, corp_id, file_ids: [fileId] });
    const { role_list: roles } = await disk.fileauth(rest, request, { signal });
    return roles[0]?.role_info.allow_operations.includes(OperationCodes.kOperation_SpaceFileDownload) ?? false;
  }

  private async ask(store_id: string, file_id: string, signal: AbortSignal): Promise<ContentAddress> {
    const { vid, corpId: corpid, rest } = this.signIn;
    const kind = { func: Vorlix_DownloadFunc.kNewDownload, return_type: Vorlix_ReturnType.kReturnJson };
    const request = new Vorlix_DownloadReq({ ...kind, vid, corpid, store_id, file_id });
    const [{ item }, server] = await Promise.all([disk.download(rest, request, { signal }), this.getServer()]);
    return {
      url: item.url.replace(storageOrigin, server.url),
      cookie: `${item.cookie_name}=${item.cookie_value}`,
      authorityFile: server.cacertPath,
    };
  }
}
