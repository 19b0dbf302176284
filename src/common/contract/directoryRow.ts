type Row = {
  /** Of this row alone: who sits in two departments has two. */
  readonly id: string;
  readonly name: string;
  /** Of what a search has found: the departments that lead there, the topmost first. */
  readonly routePath?: string;
};

export type DepartmentTreeRow = Row & {
  readonly departmentId: string;
  /** The company itself. */
  readonly root: boolean;
  readonly userId?: undefined;
};

export type MemberTreeRow = Row & {
  readonly userId: string;
  readonly iconurl?: string;
  readonly leaf: true;
  /** The department below which the row stands; friends have none. */
  readonly partyid?: string;
};

/** A department or member of the company's directory, as its tree, its cards and pickers hand them on. Ids are decimal text. */
export type DirectoryRow = DepartmentTreeRow | MemberTreeRow;
