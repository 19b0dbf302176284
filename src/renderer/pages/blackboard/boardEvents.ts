import type { ChangedTaskRow } from "@/common/contract/taskRecords";
import type { Events } from "@/common/events";
import type { BlackboardNotice, BoardPush } from "@/common/wire/boards";

export type SendStatus = {
  readonly type: "post" | "reply";
  /** An older message was changed. */
  readonly isEdit: boolean;
  /** A reply that also goes to the board's posts. */
  readonly syncToMain: boolean;
};

type SentMessage = {
  /** Names the board, and the post that it answers. */
  readonly key: string;
  /** A command has none. */
  readonly status?: SendStatus;
};

type None = () => void;
type Noticed = (notice: Omit<BlackboardNotice, "type">) => void;
/** `false` when the board could be read, else the server's code. */
type BoardError = (code: number | false) => void;

/** What the parts of the board window tell one another. */
export type BoardEvents = { readonly [Push in BoardPush]: Noticed } & {
  /** Left, archived or deleted; `hasDelete` for the latter two. */
  readonly BLACKBOARD_DELETE: (board: { readonly id: string; readonly hasDelete: boolean }) => void;
  readonly USER_CONFIG_CHANGE: None;

  readonly blackboard_win_show: None;
  readonly blackboard_win_focus: None;
  readonly blackboard_win_close: None;
  readonly blackboard_ws_connected: None;
  readonly blackboard_status_online: None;

  /** The post that is being edited is in the store; "postDetail" when it stands in the right bar. */
  readonly re_edit: (place: "postDetail" | "") => void;
  readonly enable_blackboard_task: None;
  readonly catchBlackboardInfoError: BoardError;
  readonly catchBlackboardPostListError: BoardError;
  readonly showAdvanceUpdate: None;
  /** A click on an address that somebody has written. */
  readonly openLink: (address: string) => void;
  /** What was written has arrived, wherever the member is by then. */
  readonly messageSent: (sent: SentMessage) => void;
};

/** What the views of tasks hear: a row of the task table has changed. */
export type TaskBusEvents = { readonly TASK_CHANGE: (row: ChangedTaskRow) => void };
export type TaskEventBus = Pick<Events<TaskBusEvents>, "on">;
