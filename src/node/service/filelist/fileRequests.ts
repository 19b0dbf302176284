import { Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { disk, Vorlix_NewFileMgrReq, type Vorlix_NewFileMgrRsp } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** The most records that a page may have. */
const spacePageLimit = 3000;

type Asker = Pick<SignIn, "rest" | "identity">;

export const askForFiles = ({ rest, identity }: Asker, fields: Partial<Vorlix_NewFileMgrReq>): Promise<Vorlix_NewFileMgrRsp> =>
  disk.newfilemgr(rest, new Vorlix_NewFileMgrReq({ ...identity, ...fields }));

/** A page of what has changed in a space after `seq`. */
export const askForSpace = (
  signIn: Asker,
  fields: Pick<Vorlix_NewFileMgrReq, "space_id" | "father_id" | "seq" | "bg_call">,
): Promise<Vorlix_NewFileMgrRsp> => askForFiles(signIn, { func: Func.kGetFileListWithSpace, limit: spacePageLimit, ...fields });
