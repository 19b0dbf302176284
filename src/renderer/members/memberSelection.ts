import { computed, onMounted, onScopeDispose, shallowRef } from "vue";
import { AuthType } from "@/renderer/items/DriveConstants";
import type { LevelItem, LevelMenu } from "@/renderer/members/levelMenu";

/** A row of a list or tree of members. */
export type MemberNode = {
  /** Of kind and id: a member and a department can have the same id. */
  readonly key: string;
  /** How deep it lies in a tree: whoever sits in two departments has two rows. */
  readonly depth?: number;
  readonly auth: number;
  readonly isDepartment?: boolean;
};

const isSame = (one: MemberNode, other: MemberNode): boolean => one.key === other.key && one.depth === other.depth;

const isTreeNodeSelected = (node: MemberNode, list: readonly MemberNode[]): boolean => list.some((one) => isSame(one, node));

const removeTreeNodeFromSelection = <Node extends MemberNode>(node: Node, list: readonly Node[]): readonly Node[] =>
  list.filter((one) => !isSame(one, node));

/** Members first, then departments. The manager is never chosen. */
function addTreeNodeToSelection<Node extends MemberNode>(node: Node, list: readonly Node[]): readonly Node[] {
  if (node.auth === AuthType.kManage || isTreeNodeSelected(node, list)) return list;
  return node.isDepartment ? [...list, node] : [node, ...list];
}

/** What all of them have in their menus, named as for several. One alone has its own menu. */
function buildSelectionMenu<Node extends MemberNode>(
  nodes: readonly Node[],
  menuOf: (node: Node) => LevelMenu,
  nameOf: (entry: LevelItem) => string | undefined = ({ multipleValue, value }) => multipleValue ?? value,
): LevelMenu {
  const [first, ...others] = nodes;
  if (!first || others.length === 0) return first ? menuOf(first) : [];
  const offered = others.map((node) => new Set(menuOf(node).flatMap((group) => group.map(({ key }) => key))));
  const common = menuOf(first)
    .flat()
    .filter(({ key }) => key !== AuthType.kManage && offered.every((keys) => keys.has(key))) // only one can manage
    .map((entry) => ({ ...entry, value: nameOf(entry) }));
  const isRemoval = ({ key }: LevelItem): boolean => key === AuthType.kNoAuth;
  return [common.filter((entry) => !isRemoval(entry)), common.filter(isRemoval)].filter((group) => group.length > 0);
}

/** Which rows are chosen, by mouse and keyboard, and the menu that they have in common. */
export function useMemberSelection<Node extends MemberNode>(menuOf: (node: Node) => LevelMenu) {
  const multipleSelected = shallowRef<readonly Node[]>([]);
  /** Where the menu of the chosen rows is open. */
  const contextMenuPosition = shallowRef<{ readonly top: number; readonly left: number }>();
  const contextItems = computed(() => buildSelectionMenu(multipleSelected.value, menuOf));

  const clear = (): void => {
    if (multipleSelected.value.length > 0) multipleSelected.value = [];
  };
  const selectOnly = (node: Node): void => void (multipleSelected.value = addTreeNodeToSelection(node, []));

  function click(node: Node, { ctrlKey, metaKey, shiftKey }: MouseEvent): void {
    const { value: list } = multipleSelected;
    if (!ctrlKey && !metaKey && !shiftKey) selectOnly(node);
    else if (isTreeNodeSelected(node, list)) multipleSelected.value = removeTreeNodeFromSelection(node, list);
    else multipleSelected.value = addTreeNodeToSelection(node, list);
  }

  /** On a right click, and on the keyboard's menu key, which names the place of the row. */
  function openMenu(node: Node, event: MouseEvent): void {
    event.preventDefault();
    if (!isTreeNodeSelected(node, multipleSelected.value)) selectOnly(node);
    if (contextItems.value.length > 0) contextMenuPosition.value = { top: event.clientY, left: event.clientX };
  }

  const pressElsewhere = ({ target }: MouseEvent): void => {
    if (!(target instanceof Element && target.closest(".nb_member, .nb_menu"))) clear();
  };
  onMounted(() => window.addEventListener("mousedown", pressElsewhere));
  onScopeDispose(() => window.removeEventListener("mousedown", pressElsewhere));

  return {
    multipleSelected,
    isSelected: (node: Node) => isTreeNodeSelected(node, multipleSelected.value),
    selectOnly,
    clear,
    click,
    openMenu,
    contextItems,
    contextMenuPosition,
    closeMenu: () => void (contextMenuPosition.value = undefined),
  };
}
export type MemberSelection<Node extends MemberNode> = ReturnType<typeof useMemberSelection<Node>>;
