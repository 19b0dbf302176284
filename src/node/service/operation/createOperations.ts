/*
 * Builds the operation manager of one sign-in. The manager and the folder replacements inside it
 * are made from the same parts, so both work with the same event source and the same boxes.
 */
import type { SignIn } from "@/node/service/login/SignIn";
import { FileOperationManager, type OperationParts } from "@/node/service/operation/FileOperationManager";
import { FolderReplacements, type ReplacementParts } from "@/node/service/operation/FolderReplacements";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";

type Parts = Omit<OperationParts, "signIn" | "replacements"> &
  Pick<ReplacementParts, "boxes" | "events"> & { readonly operator: FileOperator; readonly request: FileListRequest };

export const createOperations = (signIn: SignIn, parts: Parts): FileOperationManager =>
  new FileOperationManager({ ...parts, signIn, replacements: new FolderReplacements({ ...parts, signIn }) });
