import { computed, ref, shallowRef } from "vue";
import type { FileQuestion, FolderContent, FolderEntry } from "@/common/contract/systemDialog";
import { useI18n } from "@/renderer/i18n/i18n";
import type { DialogShell } from "@/renderer/pages/systemDialog/dialogShell";

type Choosing = { readonly extend?: boolean; readonly toggle?: boolean };

/** The folder on view, what is marked in it, and what the confirming button would answer. */
export function useFileChooser(
  question: FileQuestion,
  shell: Pick<DialogShell, "list" | "isThere" | "createFolder">,
  answer: (paths: readonly string[]) => void,
) {
  const { translate } = useI18n();
  const folder = shallowRef<FolderContent>({ path: question.folder, parent: "", canWrite: true, entries: [] });
  const marked = shallowRef<ReadonlySet<string>>(new Set());
  const current = ref(-1);
  let anchor = -1;
  const filter = ref(0);
  const saveName = ref(question.saveName ?? "");
  const failure = ref("");
  /** The folder that the member has entered by its own row: they mean it. Places and paths only lead on to one. */
  const entered = ref("");
  /** The path that the member has been asked about: their next word replaces what lies there. */
  const replaces = ref("");

  const isSaving = question.saveName !== undefined;
  const extensions = computed(() => question.filters[filter.value]?.extensions ?? ["*"]);
  const entries = computed(() => folder.value.entries.filter(isOffered));

  function isOffered({ name, isFolder }: FolderEntry): boolean {
    if (isFolder) return true;
    const isWanted = extensions.value.some((extension) => extension === "*" || name.toLowerCase().endsWith(`.${extension}`));
    return question.files && isWanted;
  }

  const pathOf = (name: string): string => `${folder.value.path === "/" ? "" : folder.value.path}/${name}`;
  const canChoose = (entry: FolderEntry): boolean => (entry.isFolder ? question.folders : question.files);

  /** A slow folder must not take the place of one that was opened after it. */
  let lastOpened = 0;
  async function open(path: string): Promise<void> {
    const turn = ++lastOpened;
    try {
      const content = await shell.list(path);
      if (turn !== lastOpened) return;
      folder.value = content;
      mark([]);
      current.value = anchor = -1;
      entered.value = "";
      failure.value = "";
    } catch {
      if (turn === lastOpened) failure.value = translate("无法打开“{x}”", { x: path });
    }
  }

  /** A folder, or a file, which is marked in its own. */
  async function openTyped(path: string): Promise<void> {
    await open(path);
    if (failure.value === "" || !question.files || !path.includes("/")) return;
    const refusal = failure.value;
    const at = path.lastIndexOf("/");
    await open(path.slice(0, at) || "/");
    const index = entries.value.findIndex(({ name }) => name === path.slice(at + 1));
    if (index >= 0) choose(index);
    else failure.value = refusal;
  }

  /** Where it is asked to begin, or in the nearest folder that this machine has. */
  async function start(): Promise<void> {
    for (let path = question.folder; ; path = path.slice(0, path.lastIndexOf("/")) || "/") {
      await open(path);
      if (failure.value === "" || !path.includes("/") || path === "/") return;
      failure.value = ""; // the member has not asked for that folder
    }
  }

  function mark(names: readonly string[]): void {
    marked.value = new Set(names);
    replaces.value = "";
  }

  /** Marks as file lists do: one, one more, or all from the last one on. */
  function choose(index: number, { extend = false, toggle = false }: Choosing = {}): void {
    const entry = entries.value[index];
    if (!entry) return;
    current.value = index;
    if (question.multiple && extend && anchor >= 0) {
      const [first, last] = [Math.min(anchor, index), Math.max(anchor, index)];
      mark(entries.value.slice(first, last + 1).map(({ name }) => name));
      return;
    }
    anchor = index;
    if (question.multiple && toggle) {
      const { name } = entry;
      mark(marked.value.has(name) ? [...marked.value].filter((other) => other !== name) : [...marked.value, name]);
    } else mark([entry.name]);
    if (isSaving && !entry.isFolder) saveName.value = entry.name;
  }

  function markAll(): void {
    if (question.multiple) mark(entries.value.filter(canChoose).map(({ name }) => name));
  }

  async function openOrAnswer(index: number): Promise<void> {
    const entry = entries.value[index];
    if (entry?.isFolder) {
      const path = pathOf(entry.name);
      await open(path);
      if (folder.value.path === path) entered.value = path;
    } else if (entry) await confirm();
  }

  /** Whoever saves sees where. To send the folder on view takes more than not to have chosen yet. */
  const isFolderMeant = (): boolean =>
    question.folders && !question.files && (question.canCreateFolders || entered.value === folder.value.path);
  const canConfirm = computed(() => marked.value.size > 0 || (isSaving ? saveName.value.trim() !== "" : isFolderMeant()));

  async function confirm(): Promise<void> {
    const chosen = entries.value.filter(({ name }) => marked.value.has(name));
    const [first] = chosen;
    if (first?.isFolder && !question.folders) return open(pathOf(first.name));
    if (isSaving) return save();
    const paths = chosen.filter(canChoose).map(({ name }) => pathOf(name));
    const [target = folder.value.path] = paths;
    if (question.canCreateFolders) return answerWritable(target, target);
    if (paths.length > 0) answer(paths);
    else if (isFolderMeant()) answer([target]);
  }

  /** The folder may be a stick that has been pulled out meanwhile, or one of the system's. */
  async function answerWritable(target: string, path: string): Promise<void> {
    try {
      if ((await shell.list(target)).canWrite) answer([path]);
      else failure.value = translate("没有权限写入所选保存位置");
    } catch {
      failure.value = translate("无法打开“{x}”", { x: target });
    }
  }

  async function save(): Promise<void> {
    const typed = saveName.value.trim();
    if (typed === "" || typed === "." || typed === ".." || typed.includes("/")) {
      failure.value = translate("请输入有效的文件名");
      return;
    }
    const [extension = "*"] = extensions.value;
    const isComplete = extensions.value.some((known) => known === "*" || typed.toLowerCase().endsWith(`.${known}`));
    const name = isComplete ? typed : `${typed}.${extension}`;
    const { path: target } = folder.value;
    const path = pathOf(name);
    try {
      if (replaces.value !== path && (await shell.isThere(path))) {
        replaces.value = path;
        failure.value = translate("“{x}”已存在，要替换它吗？", { x: name });
        return;
      }
    } catch {
      failure.value = translate("无法打开“{x}”", { x: target });
      return;
    }
    await answerWritable(target, path);
  }

  async function createFolder(name: string): Promise<void> {
    try {
      await open(await shell.createFolder(folder.value.path, name.trim()));
    } catch {
      failure.value = translate("新建文件夹失败");
    }
  }

  return {
    folder,
    entries,
    marked,
    current,
    filter,
    saveName,
    failure,
    replaces,
    isSaving,
    canConfirm,
    start,
    open,
    openTyped,
    choose,
    markAll,
    openOrAnswer,
    confirm,
    createFolder,
  };
}
