import type { RowStates } from "@/common/contract/fileRow";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

/** All that pages need to hear of thousands of files at once. */
export const statesOf = ({ local_id, versionState, transformState, transformSubState }: FileItem): RowStates => ({
  local_id,
  versionState,
  transformState,
  transformSubState,
});
