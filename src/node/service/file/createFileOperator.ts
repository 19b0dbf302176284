/*
 * Puts together the FileOperator of one sign-in: it makes the server access, the queue and the
 * news sender itself and hands on the other parts as they are.
 */
import type { SseMessage } from "@/common/contract/sseMessages";
import { FileNews } from "@/node/service/file/FileNews";
import { FileOperator, type FileOperatorNeeds } from "@/node/service/file/FileOperator";
import { ServerFiles } from "@/node/service/file/ServerFiles";
import type { FileLists } from "@/node/service/filelist/createFileServices";
import { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import type { SignIn } from "@/node/service/login/SignIn";

/**
 * What is made below is taken out of the type, so a caller can't pass a second one.
 */
type Parts = Omit<FileOperatorNeeds, "signIn" | "server" | "turns" | "news" | "saveRecords"> &
  Pick<FileLists, "saver"> & {
    /** Tells the pages. */
    readonly broadcast: (message: SseMessage) => void;
  };

/** What pages and the sync drive change on the server. */
export const createFileOperator = (signIn: SignIn, { saver, broadcast, ...parts }: Parts): FileOperator =>
  new FileOperator({
    ...parts,
    signIn,
    server: new ServerFiles(signIn),
    turns: new FileItemTaskQueue(),
    news: new FileNews(broadcast),
    // An arrow function, so that the method is still called on `saver`.
    saveRecords: (records, spaceId) => saver.saveUpdateFileInfoListInQueue(records, spaceId),
  });
