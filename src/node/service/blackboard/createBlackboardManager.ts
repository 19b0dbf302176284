import type { ServiceOf } from "@/common/contract/calls";
import { BlackboardManager as calls } from "@/common/contract/boardServices";
import type { AdminServerAddress } from "@/common/contract/restManager";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { buildInfo } from "@/common/packageFacts";
import { boardPath, boardPaths } from "@/common/wire/boards";
import type { RequestOptions } from "@/node/model/logic_model/endpoint";
import { BlackboardUploader } from "@/node/service/blackboard/BlackboardUploader";
import { HostLookup } from "@/node/service/blackboard/HostLookup";
import { PictureFiles } from "@/node/service/blackboard/PictureFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

type Service = ServiceOf<"BlackboardManager">;
type Needs = {
  readonly userData: string;
  readonly road: Pick<HttpRoad, "read">;
  readonly hashWorkers: WorkerQueue;
  readonly getServer: () => Promise<AdminServerAddress>;
  /** Signs the member in again; false when that is left to the sign-in window. */
  readonly renewSession: () => Promise<boolean>;
};

/** What boards ask of this process. */
export function createBlackboardManager(signIn: SignIn, needs: Needs): Service {
  const { userData, road, hashWorkers, renewSession } = needs;
  const files = new PictureFiles(userData);
  const uploader = new BlackboardUploader(signIn, road, hashWorkers);
  return {
    ...createRequests(signIn, needs),
    async login() {
      if (!(await renewSession())) throw new Error("the session can't be renewed");
      return { uin: signIn.nimbraUin };
    },
    async uploadPic({ path }) {
      const { content } = await files.read(path);
      return { file_id: await uploader.add(path, content.length) };
    },
    getImageExif: (of) => files.getImageExif(of),
    getBase64ByPath: (of) => files.getBase64ByPath(of),
    writeFileBase64Str: (path, content) => files.writeFileBase64Str(path, content),
  };
}

const marksAsRead = new Set(["reportNewPostRead", "eraseUnread"]);

/**
 * All else is for the board server alone: each call's record goes out as a form, and the reply's body comes back as it is. Only what
 * reads, or marks as read, is asked again when the connection has broken off: the server may have done the rest.
 */
function createRequests({ rest }: Pick<SignIn, "rest">, { road, getServer }: Needs): Service {
  const names = new HostLookup(road);
  const findAgain = async (error: unknown, isReading: boolean): Promise<RequestOptions> => {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "ENOTFOUND" && !(code === "ECONNRESET" && isReading)) throw error;
    const { protocol, hostname } = new URL((await getServer()).url);
    const isKnown = protocol === "https:" && hostname === buildInfo.driveHost;
    const ipAddress = isKnown ? await names.find(hostname) : undefined;
    if (!ipAddress && code === "ENOTFOUND") throw error;
    return { ipAddress };
  };
  const ask =
    (path: string, isReading: boolean) =>
    async (record: Readonly<Record<string, unknown>> = {}): Promise<unknown> => {
      const send = (options?: RequestOptions) => rest.post(path, record, undefined, options);
      const reply = await send().catch(async (error: unknown) => send(await findAgain(error, isReading)));
      if (!reply?.head) throw new Error(`no reply from ${path}`);
      return reply.body;
    };
  const requests = Object.entries(calls).map(([name, { rules }]) => {
    const path = name === "batchGetShareUrlInfo" ? boardPaths.batchGetShareUrlInfo : boardPath(name);
    return [name, ask(path, !rules.isAwaitedAtEnd || marksAsRead.has(name))];
  });
  return Object.fromEntries(requests) as Service;
}
