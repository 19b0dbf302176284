/*
 * Connects a real downloader and a real block uploader to a test member's server, so that tests
 * can send a file up and fetch it again. On the way up, `newUpload` makes the upload, the uploader
 * registers it through `createFile`, `ending` tells how it went, and `report` turns the stored
 * content into a file with an id. On the way down, `missionOf` takes such an id and builds the
 * download, which `run` hands to the engine. Counters, the chosen cipher and the list of
 * registrations outlive a restart of the uploader.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { disk, Vorlix_NewFileMgrReq } from "@/node/model/logic_model/disk";
import type { TestMember } from "@/node/service/member.fixture";
import { Downloader } from "@/node/service/transfer/Downloader";
import { AddressRequest } from "@/node/service/transfer/download/AddressRequest";
import type { CargonUploader } from "@/node/service/transfer/blocks/CargonUploader";
import { CdnUploader } from "@/node/service/transfer/blocks/CdnUploader";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import type { NewUpload, TransferFailure, UploadedFile } from "@/node/service/transfer/engines";
import { Download } from "@/node/service/transfer/Download";
import { Upload } from "@/node/service/transfer/Upload";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

/**
 * Its proxy settings are empty.
 */
export const testRoad = (): HttpRoad => new HttpRoad({ getProxyConfig: async () => ({}) as never });

/** The member's downloader over the company's storage. `temp`: the folder of what is not finished. */
export function openTestDownloader({ signIn, server }: TestMember, temp: string) {
  // They do nothing but note their calls, so a test can see which refusal was passed on.
  const refused = { handleFileNotPermission: vi.fn(), handleFileNotFound: vi.fn(), handleDirIsOutOfDate: vi.fn() };
  const downloader = new Downloader({
    road: testRoad(),
    addresses: new AddressRequest(signIn, async () => server, refused),
    cipher: { ofDownloads: async () => "aes" },
    ensureDownloadTempDir: () => mkdir(temp, { recursive: true }),
  });
  // Counts the missions. The number is part of the temporary path too, so two downloads of the
  // same content don't share their files: the first ends in "-1-" and the store id, the second in
  // "-2-".
  let ids = 0;
  return {
    downloader,
    refused,
    /** A download of what the server has now. */
    async missionOf(fileId: string): Promise<Download> {
      const request = new Vorlix_NewFileMgrReq({ ...signIn.identity, func: Vorlix_NewFileMgrFunc.kGetFileInfo, file_id: fileId });
      const { file } = await disk.newfilemgr(signIn.rest, request);
      const { name, store_id, md5, encry_key, encry_size, size } = file!;
      const row = { local_id: ++ids, file_id: fileId, name, store_id, md5, encry_key, encry_size: Number(encry_size), size };
      const mission = new Download(Object.assign(new FileItem(), row));
      mission.want({}, true);
      mission.comeFrom("server", join(temp, `${signIn.corpId}-${ids}-${store_id}`));
      return mission;
    },
    /** Completes with the download; fails with its error. */
    run(mission: Download): Promise<void> {
      mission.begin(false);
      return new Promise((done, fail) => {
        // Listens before the mission is added, so that no early event is lost. Events of other
        // missions are passed over. A cancelled mission sends none, and the promise then stays
        // open.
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

type Registered = Readonly<Record<"dns" | "key" | "store_id", string>> & { readonly is_exist: boolean };
type Sent = { readonly file: UploadedFile; readonly errorCode?: number };

/** The member's block uploader, with the drive server's registration and report behind it. */
export function openTestUploader(member: TestMember, spaceId: string) {
  // An object and not a plain value: the test may change it, and the uploader gets the new one the
  // next time it asks.
  const cipher = { value: "aes" as PieceCipher };
  const registered: UploadedFile[] = [];
  // Registration and report must name the same place and key, so both take them from here.
  const place = (raw: Upload) => ({ space_id: spaceId, father_id: spaceId, encry_key: raw.fileInfoEncryKey });
  let ids = 0;

  // Each call has a queue of its own, so nothing of an earlier uploader's work is carried over.
  const startCdnUploader = () => new CdnUploader(testRoad(), new WorkerQueue(2), { ofUploads: async () => cipher.value });
  /** As the next run of the program has it. */
  const start = (uploader: CargonUploader<Upload> = startCdnUploader()) => {
    // Noted before the server is asked, so refused registrations count as well. A second entry for
    // one file shows that it was registered anew.
    uploader.createFile = async (file) => {
      registered.push(file);
      const { name, sha, md5, raw } = file;
      const sizes = { size: String(file.size), encry_size: String(file.encry_size) };
      const sent = { func: Vorlix_FileCreateFunc.kNewCreateFile, name, ...place(raw), ...sizes, sha, md5 };
      const { dns, key, store_id, is_exist } = (await member.send("disk/filecreate", sent)) as Registered;
      return { domain: dns, fileKey: key, fileId: store_id, isExist: is_exist };
    };
    /** How the upload ends. */
    const ending = (id: number): Promise<Sent> =>
      new Promise((done) => {
        const end = (sent: Sent): void => {
          for (const undo of undos) undo();
          done(sent);
        };
        // Either outcome fulfils the promise; a failure is told by `errorCode`. Ask before the
        // upload can end, as past events are not repeated.
        const undos = [
          uploader.on("fileComplete", (file) => file.id === id && end({ file })),
          uploader.on("fileError", (file, { errorCode }) => file.id === id && end({ file, errorCode })),
        ];
      });
    return { uploader, ending };
  };

  return {
    ...start(),
    restart: start,
    cipher,
    registered,
    // The same new key goes to the engine and into the row. The size is 0 here; `createFile` gets
    // the one found on the disk.
    newUpload(path: string): NewUpload & { readonly id: number } {
      const contentKey = CdnUploader.GenerateRandomKey128();
      const raw = new Upload(Object.assign(new FileItem(), { local_id: ++ids, encry_key: contentKey }));
      return { id: ids, path, size: 0, contentKey, raw };
    },
    /** Answers the server's id of the file. */
    async report({ name, size, fileId: store_id, raw }: UploadedFile): Promise<string> {
      // Takes the file as `fileComplete` gives it, with the store id from its registration. The id
      // answered is another one, that of the file in the drive.
      const sent = { func: Vorlix_FileCreateFunc.kNewUploadResult, name, ...place(raw), size: String(size), store_id };
      const reply = (await member.send("disk/filecreate", sent)) as { new_file_2: { file_id: string } };
      return reply.new_file_2.file_id;
    },
  };
}
