import type { ServiceOf } from "@/common/contract/calls";
import { BlackboardManager as calls } from "@/common/contract/boardServices";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { boardPath, boardPaths } from "@/common/wire/boards";
import { BlackboardUploader } from "@/node/service/blackboard/BlackboardUploader";
import { PictureFiles } from "@/node/service/blackboard/PictureFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

type Service = ServiceOf<"BlackboardManager">;
type Needs = {
  readonly userData: string;
  readonly road: Pick<HttpRoad, "read">;
  readonly hashWorkers: WorkerQueue;
  /** Signs the member in again; false when that is left to the sign-in window. */
  readonly renewSession: () => Promise<boolean>;
};

/** What boards ask of this process. */
export function createBlackboardManager(signIn: SignIn, { userData, road, hashWorkers, renewSession }: Needs): Service {
  const files = new PictureFiles(userData);
  const uploader = new BlackboardUploader(signIn, road, hashWorkers);
  return {
    ...createRequests(signIn),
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

/** All else is for the board server alone: each call's record goes out as a form, and the reply's body comes back as it is. */
function createRequests({ rest }: Pick<SignIn, "rest">): Service {
  const ask =
    (path: string) =>
    async (record: Readonly<Record<string, unknown>> = {}): Promise<unknown> => {
      const reply = await rest.post(path, record);
      if (!reply?.head) throw new Error(`no reply from ${path}`);
      return reply.body;
    };
  const requests = Object.keys(calls).map((name) => [name, ask(boardPath(name))]);
  return { ...Object.fromEntries(requests), batchGetShareUrlInfo: ask(boardPaths.batchGetShareUrlInfo) } as Service;
}
