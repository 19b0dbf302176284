import { shallowReactive, shallowRef, toRaw } from "vue";

/** Where a row keeps what the tree asks for. */
export type TreeFields = Readonly<Record<"key" | "label" | "leaf" | "disabled" | "children", string>>;
export type TreeKey = string | number;

export class TreeNode<Row extends object = object> {
  isExpanded = false;
  /** Its children are on their way. */
  isLoading = false;
  /** Nothing before they have come. */
  children: Array<TreeNode<Row>> | undefined;
  /** Among its parent's children, from 1 on. */
  position = 0;

  constructor(
    /** Of all nodes that this tree has ever had. */
    readonly id: number,
    /** As it was given. */
    public row: Row,
    readonly parent: TreeNode<Row> | undefined,
    /** The invisible top is 0. */
    readonly level: number,
    readonly key: TreeKey,
    readonly isLeaf: boolean,
  ) {}

  /** What it shows. A change of its fields is drawn: of thousands of rows only the few on view have to tell of one. */
  get data(): Row {
    return shallowReactive(this.row) as Row;
  }
}

/** Called again, it replaces the children. */
export type Resolve<Row> = (rows: readonly Row[]) => void;
export type LoadChildren<Row extends object> = (node: TreeNode<Row>, resolve: Resolve<Row>) => unknown;

/** A tree whose branches are read when they are first opened. */
export class Tree<Row extends object> {
  /** What is on view from top to bottom; a new list after every change. */
  readonly rows = shallowRef<ReadonlyArray<TreeNode<Row>>>([]);
  readonly top: TreeNode<Row>;
  private count = 0;
  private readonly wanted = new Set<TreeKey>();
  /** The answers that still count, by node. */
  private readonly loads = new WeakMap<TreeNode<Row>, object>();

  constructor(
    private readonly load: LoadChildren<Row>,
    private readonly fields: TreeFields,
  ) {
    this.top = new TreeNode(this.count++, {} as Row, undefined, 0, "", false);
  }

  /** Opens these branches, those that are still to be read as soon as they come. */
  expand(keys: Iterable<TreeKey>): void {
    for (const key of keys) this.wanted.add(key);
    this.openWanted(this.top.children ?? []);
  }

  toggle(node: TreeNode<Row>): void {
    if (node.isLeaf) return;
    node.isExpanded = !node.isExpanded;
    if (node.isExpanded && !node.children) this.reload(node);
    else this.draw();
  }

  /** Asks for the children once more; until they have come, the old ones stay. Branches that are open stay open. */
  reload(node: TreeNode<Row> = this.top): void {
    const load = {};
    this.loads.set(node, load);
    node.isLoading = true;
    this.draw();
    const isMeant = (): boolean => this.loads.get(node) === load;
    const fail = (error: unknown): never => {
      if (isMeant() && !node.children) node.isExpanded = false; // the next click asks again
      node.isLoading = false;
      this.draw();
      throw error;
    };
    try {
      const answer = this.load(node, (rows) => isMeant() && this.takeChildren(node, rows));
      if (answer instanceof Promise) void answer.catch(fail);
    } catch (error) {
      fail(error);
    }
  }

  append(row: Row, parent: Row | TreeKey): void {
    const node = this.find(parent);
    // What has not been read yet comes with the others.
    if (!node?.children) return;
    const added = this.createNode(row, node);
    node.children = [...node.children.filter(({ key }) => key === "" || key !== added.key), added];
    this.draw();
  }

  remove(row: Row | TreeKey): void {
    const node = this.find(row);
    if (!node?.parent?.children) return;
    node.parent.children = node.parent.children.filter((one) => one !== node);
    this.draw();
  }

  /** By the row itself or by its key. */
  find(row: Row | TreeKey, among: ReadonlyArray<TreeNode<Row>> = this.top.children ?? []): TreeNode<Row> | undefined {
    const raw = typeof row === "object" ? toRaw(row) : undefined;
    const key = typeof row === "object" ? this.read(row, "key") : row;
    for (const node of among) {
      if (toRaw(node.row) === raw || (key !== "" && node.key === key)) return node;
      const below = node.children && this.find(row, node.children);
      if (below) return below;
    }
    return undefined;
  }

  readLabel = (node: TreeNode<Row>): string => (this.read(node.data, "label") as string | undefined) ?? "";
  isDisabled = (node: TreeNode<Row>): boolean => Boolean(this.read(node.data, "disabled"));

  private read(row: Row, field: keyof TreeFields): unknown {
    return (row as Readonly<Record<string, unknown>>)[this.fields[field]];
  }

  private createNode(row: Row, parent: TreeNode<Row>): TreeNode<Row> {
    const key = (this.read(row, "key") ?? "") as TreeKey;
    const node = new TreeNode(this.count++, row, parent, parent.level + 1, key, Boolean(this.read(row, "leaf")));
    const children = this.read(row, "children");
    if (Array.isArray(children) && children.length > 0)
      node.children = children.map((child: Row) => this.createNode(child, node));
    return node;
  }

  /** A row that is still there stays the same node: the keyboard keeps its place. */
  private takeChildren(node: TreeNode<Row>, rows: readonly Row[]): void {
    const known = new Map(node.children?.map((child) => [child.key, child]));
    known.delete("");
    node.isLoading = false;
    node.children = rows.map((row) => {
      const made = this.createNode(row, node);
      const child = known.get(made.key);
      known.delete(made.key);
      if (!child || child.isLeaf !== made.isLeaf) return made;
      child.row = made.row;
      if (made.children || !child.isExpanded) child.children = made.children;
      return child;
    });
    for (const child of node.children) if (child.isExpanded) this.reload(child);
    this.openWanted(node.children);
    this.draw();
  }

  private openWanted(nodes: ReadonlyArray<TreeNode<Row>>): void {
    if (this.wanted.size === 0) return;
    for (const node of nodes) {
      if (this.wanted.delete(node.key) && !node.isExpanded) this.toggle(node);
      if (node.children) this.openWanted(node.children);
    }
  }

  private draw(): void {
    const rows: Array<TreeNode<Row>> = [];
    const add = (nodes: ReadonlyArray<TreeNode<Row>>): void =>
      nodes.forEach((node, at) => {
        node.position = at + 1;
        rows.push(node);
        if (node.isExpanded && node.children) add(node.children);
      });
    add(this.top.children ?? []);
    this.rows.value = rows;
  }
}
