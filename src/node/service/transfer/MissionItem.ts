import { TransformState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { Download } from "@/node/service/transfer/Download";
import { Upload } from "@/node/service/transfer/Upload";

/**
 * One file on its way up or down. Manager, engines and listener share the object, and tell it what happens. It holds the key of the
 * content: windows and logs get a `MissionRecord`.
 */
export type MissionItem = Upload | Download;

/** The transfer that a row tells of. */
export const readMission = (row: FileItem): MissionItem =>
  row.transformState === TransformState.Downloading ? new Download(row) : new Upload(row);
