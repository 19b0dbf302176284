/*
 * Drives Tree without a component, through a loader whose answers each test gives by hand. That
 * makes the order of questions and deliveries explicit, so late, repeated and failed loads can be
 * checked. The visible rows are compared as one string.
 */
import { expect, test } from "vitest";
import { Tree, type Resolve, type TreeNode } from "@/renderer/components/tree/Tree";

type Row = { readonly id: string; readonly leaf?: boolean; readonly children?: readonly Row[] };
const fields = { key: "id", label: "name", leaf: "leaf", disabled: "disabled", children: "children" };
/**
 * One space for each level below the first: "a|b| c|  2" puts c under b and 2 under c.
 */
const shown = ({ rows }: Tree<Row>): string => rows.value.map(({ key, level }) => " ".repeat(level - 1) + key).join("|");

/** Answers by hand, the newest question of a node last. */
function openTree() {
  const asked: Array<readonly [TreeNode<Row>, Resolve<Row>]> = [];
  const tree = new Tree<Row>((node, resolve) => asked.push([node, resolve]), fields);
  tree.reload();
  // `at` is the index of the question, not of the node. An id with a digit makes a leaf, one
  // without a branch.
  const answer = (at: number, ...ids: readonly string[]) => asked[at]?.[1](ids.map((id) => ({ id, leaf: /\d/.test(id) })));
  return { tree, asked, answer };
}

test("branches are read when they are first opened, and those that are wanted at the start as soon as they come", () => {
  const { tree, asked, answer } = openTree();
  tree.expand(["b", "c"]);
  answer(0, "a", "b");
  // The empty key is the invisible top; b was asked for without a click because it was wanted.
  expect(asked.map(([{ key }]) => key)).toEqual(["", "b"]);
  answer(1, "c", "1");
  answer(2, "2");
  expect(shown(tree)).toBe("a|b| c|  2| 1");

  const b = tree.find("b");
  // Closing and opening again keeps the children, so the count of questions stays at three.
  if (b) for (const _ of [1, 2]) tree.toggle(b);
  expect([asked.length, shown(tree)]).toEqual([3, "a|b| c|  2| 1"]);
});

test("a later delivery replaces the children, and one that was asked for before the last reload does not", () => {
  const { tree, answer } = openTree();
  answer(0, "1", "2");
  answer(0, "3");
  expect(shown(tree)).toBe("3");
  tree.reload();
  // Question 0 was replaced by the reload, so its answers are dropped both before and after
  // question 1 is answered.
  answer(0, "old");
  answer(1, "new");
  answer(0, "older");
  expect(shown(tree)).toBe("new");
});

test("rows come and go by key or by themselves; into a branch that is still unread nothing is put", () => {
  const { tree, answer } = openTree();
  answer(0, "a", "b", "1");
  const a = tree.find("a");
  if (a) tree.toggle(a);
  answer(1, "2");
  const row = { id: "3", leaf: true };
  tree.append(row, "a");
  // Key 2 exists already: the old row is taken out and the new one put at the end, hence 3 before
  // 2.
  tree.append({ id: "2", leaf: true }, "a");
  tree.append({ id: "4", leaf: true }, "b");
  tree.remove("1");
  expect(shown(tree)).toBe("a| 3| 2|b");
  tree.remove(row);
  expect(shown(tree)).toBe("a| 2|b");
});

test("a branch that could not be read is closed again, and the next click asks once more", async () => {
  let count = 0;
  const tree = new Tree<Row>(({ level }, resolve) => {
    if (level === 0) return resolve([{ id: "a" }]);
    if (++count === 1) throw new Error("offline");
    return resolve([{ id: "1", leaf: true }]);
  }, fields);
  tree.reload();
  const a = tree.find("a");
  if (!a) throw new Error("no row");
  // The error still reaches the caller, but the branch is closed first; left open, the next toggle
  // would only close it.
  expect(() => tree.toggle(a)).toThrow("offline");
  expect(a).toMatchObject({ isExpanded: false, isLoading: false });
  tree.toggle(a);
  expect(shown(tree)).toBe("a| 1");
});

test("what is open stays open when the tree is read anew, and is read anew itself", () => {
  const { tree, asked, answer } = openTree();
  answer(0, "a", "b");
  const a = tree.find("a");
  if (a) tree.toggle(a);
  answer(1, "1");
  tree.reload();
  answer(2, "c", "a");
  // The row a keeps its node and its old child 1 while question 3, its own reload, is pending.
  expect([shown(tree), asked.length]).toEqual(["c|a| 1", 4]);
  answer(3, "2");
  expect(shown(tree)).toBe("c|a| 2");
});
