import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { AuthDescription, AuthType } from "@/renderer/items/DriveConstants";

/** An entry that gives a level, or takes all away (`AuthType.kNoAuth`). */
export type LevelItem = MenuItem & {
  readonly key: number;
  /** What it is called in the menu of several people. */
  readonly multipleValue?: string;
};
export type LevelMenu = ReadonlyArray<readonly LevelItem[]>;

const names = {
  [AuthType.kEdit]: { value: "可编辑", multipleValue: "将所选成员设置为可编辑" },
  [AuthType.kDownload]: { value: "可下载", multipleValue: "将所选成员设置为可下载" },
  [AuthType.kPreviewOnly]: { value: "仅预览", multipleValue: "将所选成员设置为仅预览" },
} as const;

/** A level of files and spaces; `desc` says what it allows there. */
export const levelItem = (key: keyof typeof names, desc = AuthDescription[key]): LevelItem => ({ key, ...names[key], desc });

/** All that can be given in a space, the highest one first. */
export const spaceLevelItems: readonly LevelItem[] = [
  levelItem(AuthType.kEdit),
  levelItem(AuthType.kDownload),
  levelItem(AuthType.kPreviewOnly),
];
