import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";

export type PickerEntry = {
  readonly key: string;
  /** Without a space or a file it is the title of those that follow. */
  readonly name: string;
  readonly space?: SpaceItem;
  readonly file?: UIFileItem;
};
