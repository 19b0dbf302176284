import type { IconName } from "@/renderer/components/icons";

/** A member or a department, as `NBAvatar` draws them. */
type Pictured = { readonly id: string; readonly name: string; readonly url?: string; readonly isDepartment?: boolean };

/** One entry of a menu. It has `value`, `name` or both; the name is what counts then. */
export type MenuItem = {
  readonly key: string | number;
  /** A text of the program, shown in the member's language. */
  readonly value?: string;
  /** What a member has named, shown as it is. */
  readonly name?: string;
  /** A second, grey line in the member's language. */
  readonly desc?: string;
  readonly icon?: IconName;
  /** Of a file's icon, 24 px. */
  readonly iconClass?: string;
  readonly avatar?: Pictured;
  /** Stands at the end of the line, shown as it is. */
  readonly end?: string;
  readonly hasRedPoint?: boolean;
  readonly disable?: boolean;
  /** Opens a menu beside the entry. */
  readonly children?: MenuContent;
  readonly checked?: boolean;
  /** Stands above the group that begins with this entry. */
  readonly title?: string;
  /** Called in place of the menu's own report. */
  readonly clickHandler?: ItemClick;
};

type ItemClick = (key: MenuItem["key"], item: MenuItem, event: Event) => void;

/** A list, or groups with a line between them. */
export type MenuContent = readonly MenuItem[] | ReadonlyArray<readonly MenuItem[]>;

const isGrouped = (content: MenuContent): content is ReadonlyArray<readonly MenuItem[]> => Array.isArray(content[0]);

/** Between two of them stands a line. */
export const groupsOf = (content: MenuContent): ReadonlyArray<readonly MenuItem[]> =>
  (isGrouped(content) ? content : [content]).filter((group) => group.length > 0);
