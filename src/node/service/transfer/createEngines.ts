/*
 * Builds the download and upload sides of file transfer for one sign-in. Both sides share one
 * `CompanyCipher` and the caller's `HttpRoad`, while the worker queue serves only the uploader and
 * the address request only the downloader. The end of the sign-in clears the queue and closes the
 * downloader.
 */
import { availableParallelism } from "node:os";
import type { ServiceOf } from "@/common/contract/calls";
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { Preference } from "@/common/node/Preference";
import type { SignIn } from "@/node/service/login/SignIn";
import type { RestManager } from "@/node/service/rest/RestManager";
import { CdnUploader } from "@/node/service/transfer/blocks/CdnUploader";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { CompanyCipher } from "@/node/service/transfer/CompanyCipher";
import { AddressRequest, type RefusedFiles } from "@/node/service/transfer/download/AddressRequest";
import { Downloader, type DownloaderParts } from "@/node/service/transfer/Downloader";

type Parts = Pick<DownloaderParts, "ensureDownloadTempDir"> & {
  readonly road: HttpRoad;
  readonly server: Pick<RestManager, "getAdminServerConfig">;
  readonly halyx: Pick<ServiceOf<"NimbraPipeIpc">, "getEncryptMode">;
  readonly preference: Preference;
  readonly refused: RefusedFiles;
};

/** What moves the bytes of a member's files. It ends with the sign-in, after whoever is told of that later. */
export function createEngines(signIn: SignIn, parts: Parts) {
  const { road, server, halyx, preference, refused, ensureDownloadTempDir } = parts;
  // Half of the processors, but from 1 to 4: one processor gives 0, raised to 1; six give 3;
  // sixteen give 8, cut to 4.
  const workers = new WorkerQueue(Math.min(4, Math.max(1, Math.floor(availableParallelism() / 2))));
  const cipher = new CompanyCipher(halyx, preference, signIn);
  // Passed as a function, so the server's config is asked for again with each address.
  const addresses = new AddressRequest(signIn, () => server.getAdminServerConfig(), refused);
  const downloader = new Downloader({ road, addresses, cipher, ensureDownloadTempDir });
  signIn.onEnd(() => Promise.all([workers.clear(), downloader.close()]));
  return { downloader, blocks: new CdnUploader(road, workers, cipher) };
}
