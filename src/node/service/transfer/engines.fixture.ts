import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { TransformState, TransformSubState } from "@/common/constants/fileItem";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { disk, Vorlix_NewFileMgrReq } from "@/node/model/logic_model/disk";
import type { TestMember } from "@/node/service/room/member.fixture";
import { Downloader } from "@/node/service/transfer/Downloader";
import { AddressRequest } from "@/node/service/transfer/download/AddressRequest";
import type { TransferFailure } from "@/node/service/transfer/engines";
import { MissionItem } from "@/node/service/transfer/MissionItem";

export const testRoad = (): HttpRoad => new HttpRoad({ getProxyConfig: async () => ({}) as never });

/** The member's downloader over the company's storage. `temp`: the folder of what is not finished. */
export function openTestDownloader({ signIn, server }: TestMember, temp: string) {
  const refused = { handleFileNotPermission: vi.fn(), handleFileNotFound: vi.fn(), handleDirIsOutOfDate: vi.fn() };
  const downloader = new Downloader({
    road: testRoad(),
    addresses: new AddressRequest(signIn, async () => server, refused),
    cipher: { ofDownloads: async () => "aes" },
    ensureDownloadTempDir: () => mkdir(temp, { recursive: true }),
  });
  let ids = 0;
  return {
    downloader,
    refused,
    /** A download of what the server has now. */
    async missionOf(fileId: string): Promise<MissionItem> {
      const request = new Vorlix_NewFileMgrReq({ ...signIn.identity, func: Vorlix_NewFileMgrFunc.kGetFileInfo, file_id: fileId });
      const { file } = await disk.newfilemgr(signIn.rest, request);
      const { name, store_id, md5, encry_key, encry_size, size } = file!;
      const row = { local_id: ++ids, file_id: fileId, name, store_id, md5, encry_key, encry_size: Number(encry_size), size };
      const mission = new MissionItem(Object.assign(new FileItem(), row));
      mission.downloadTmpPath = join(temp, `${signIn.corpId}-${ids}-${store_id}`);
      return mission;
    },
    /** Completes with the download; fails with its error. */
    run(mission: MissionItem): Promise<void> {
      mission.transformState = TransformState.Downloading;
      mission.transformSubState = TransformSubState.DownloadPending;
      return new Promise((done, fail) => {
        const undos = [
          downloader.on("Complete", (ended) => ended === mission && end(done)),
          downloader.on("Error", (ended, error: TransferFailure) => ended === mission && end(() => fail(error))),
        ];
        const end = (act: () => void): void => {
          for (const undo of undos) undo();
          act();
        };
        downloader.add(mission);
      });
    },
  };
}
