// The task list of a board, as the board server keeps it and its windows read it: a table whose columns have names and ids.
// Ids are text, times count in seconds.

/** Of a person the server writes `vid` as digits. They are compared as text: those of bots are too long for numbers. */
export type TaskPerson<Vid = string> = { readonly vid: Vid; readonly name: string; readonly image_url: string };

/** What is written about a task: the record of the document editor, and its plain text. */
export type TaskNotes = { readonly abstract: string };

/** A task's cells by the names of their columns. An empty one is missing, 0 or "". */
export type TaskCells = {
  readonly title?: string;
  readonly deadline?: number | string;
  /** 1: it is done. */
  readonly status?: number;
  readonly assignor?: TaskPerson<string | number>;
  /** The post that holds the discussion. */
  readonly discuss_post_id?: string;
  readonly tags?: readonly string[];
  /** From 1, low, to 4, urgent. */
  readonly priority?: number | "";
  readonly creator?: TaskPerson<string | number>;
  /** Larger is newer. */
  readonly create_time?: number | string;
  /** Comes when one task is asked for and in pushes, not with the whole list. Old ones are text. */
  readonly remarks?: string | TaskNotes;
};

/** A task as the views have it. */
export type TaskShowData = TaskCells & { readonly rowid: string };

export type TaskColumn = { readonly id: string; readonly name: string; readonly is_sys_field: boolean };

/** Cells go by the ids of their columns. */
export type TaskRow = { readonly id: string; readonly cell_values?: Readonly<Record<string, unknown>> };

/** Only the first of the `schemas` counts; its `id` is that of the list. */
export type TaskListTable = {
  readonly schemas: ReadonlyArray<{ readonly id: string; readonly columns: readonly TaskColumn[] }>;
  readonly table_datas: ReadonlyArray<{ readonly id: string; readonly rows: readonly TaskRow[] }>;
};

export type TaskListInfo = {
  readonly id: string;
  readonly desc: string;
  /** Who has changed the description last. */
  readonly modifier?: { readonly name: string };
  readonly modify_time?: number;
};

/** What a push about a task holds. */
export type ChangedTaskRow = TaskRow & {
  readonly table_id: string;
  readonly is_deleted?: boolean;
  /** In the push about a new discussion. */
  readonly discuss_post_id?: string;
};

/** A change of one cell. */
export type TaskOper = { readonly column_id: string } & (
  | { readonly text_value: string }
  /** 0: none. */
  | { readonly date_value: number }
  | { readonly vid_value: TaskPerson<bigint> | null }
  | { readonly status_value: 0 | 1 }
  /** "": none. */
  | { readonly priority_value: number | "" }
  | { readonly tag_values: readonly string[] }
  /** JSON text of the notes. */
  | { readonly remark_value: string }
);

type InBoard = { readonly black_id: string };
type OfList = InBoard & { readonly table_id: string };
type OfTask = OfList & { readonly row_id: string };
/** JSON text of the record that is named beside each request. */
type JsonData = { readonly json_data: string };

/** What pages ask of the board server by themselves. The lists and records of a request are fields of JSON text each. */
export type TaskRequests = {
  /** `TaskListInfo`. The first one makes the list. */
  readonly openbbtasklist: (of: { readonly info: InBoard }) => JsonData;
  /** `TaskListInfo` */
  readonly modifybbtasklist: (change: { readonly info: InBoard & { readonly id: string; readonly desc: string } }) => JsonData;
  /** `TaskListTable`, of all tasks or of those that are named. */
  readonly getbbtasks: (
    of: InBoard & { readonly table_ids?: readonly string[]; readonly row_ids?: readonly string[] },
  ) => JsonData;
  /** `TaskRow` */
  readonly createbbtask: (task: OfList & { readonly opers: readonly TaskOper[] }) => JsonData;
  readonly modifybbtask: (change: OfTask & { readonly opers: readonly TaskOper[] }) => object;
  readonly delbbtask: (of: OfList & { readonly row_ids: readonly string[] }) => object;
  /** Begins the discussion with its first message. */
  readonly createbbtaskdiscuss: (text: OfTask & { readonly discuss_content: string }) => { readonly post_id: string };
};
