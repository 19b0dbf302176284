import type { SseMessage } from "@/common/contract/sseMessages";
import type { FileOperator } from "@/node/service/file/FileOperator";
import { ServerFiles } from "@/node/service/file/ServerFiles";
import type { FileLists } from "@/node/service/filelist/createFileServices";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import type { SignIn } from "@/node/service/login/SignIn";
import { FileOperationManager } from "@/node/service/operation/FileOperationManager";
import { FolderReplacements, type ReplacementParts } from "@/node/service/operation/FolderReplacements";
import { MissionInitiator } from "@/node/service/file/MissionInitiator";
import type { ServerWatch } from "@/node/service/status/ServerWatch";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

type Parts = FileLists & {
  readonly paths: PathBuilder;
  readonly missions: MissionManager;
  readonly broadcast: (message: SseMessage) => void;
};

export const createInitiator = (signIn: SignIn, parts: Parts): MissionInitiator =>
  new MissionInitiator({
    ...parts,
    signIn,
    server: new ServerFiles(signIn),
  });

export const createOperations = (
  signIn: SignIn,
  parts: Parts &
    Pick<ReplacementParts, "boxes" | "events"> & {
      readonly operator: FileOperator;
      readonly initiator: MissionInitiator;
      readonly server: ServerWatch;
    },
): FileOperationManager =>
  new FileOperationManager({ ...parts, signIn, replacements: new FolderReplacements({ ...parts, signIn }) });
