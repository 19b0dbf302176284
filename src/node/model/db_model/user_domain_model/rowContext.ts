import type { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import type { FsChecksum } from "@/node/service/fs/FsChecksum";

/** The signed-in member, as far as rows tell of one. */
export type Member = {
  readonly corpId: string;
  readonly vid: string;
  readonly nickname: string;
  /** The drive folder on this machine; empty while nobody is signed in. */
  readonly driveRoot: string;
};

/** What a row asks for beyond its own columns. */
export type RowContext = {
  readonly member: () => Member;
  readonly files: Pick<FileItemController, "fastUpdateStatIno">;
  readonly rooms: Pick<RoomItemController, "getRoomByRoomId">;
  readonly corps: Pick<CorpItemController, "getCorpByCorpId">;
  readonly md5: FsChecksum["md5"];
};

let current: RowContext | undefined;

/** Rows are made everywhere, with nothing passed in; and the process has one account at a time. */
export function setRowContext(context: RowContext): void {
  current = context;
}

export function rowContext(): RowContext {
  if (!current) throw new Error("the tables of the account are not there yet");
  return current;
}
