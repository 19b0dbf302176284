/*
 * Builds the menu entries through which a text takes files from the drive, and carries out what
 * they do. Recent files are loaded for each kind into a reactive record, from which the entries
 * are made whenever a list is asked for. A recent file is already described and goes in at once; a
 * picked one has to be described first, so it goes through `awaitArrival`.
 */
import type { Editor } from "@tiptap/core";
import { shallowReactive } from "vue";
import type { MenuContent, MenuItem } from "@/renderer/components/overlay/menuItems";
import { insertions } from "@/renderer/editor/documentCommands";
import { iconClassOf } from "@/renderer/editor/elements/fileField";
import type { DriveFile, FileFieldInfo, FileKind } from "@/renderer/editor/fileFieldInfo";
import type { Put } from "@/renderer/editor/uploads/awaitArrival";
import { useFileFieldInfos } from "@/renderer/editor/useDriveFiles";

export type FileSources = {
  /** The newest first. */
  readonly loadRecentFiles?: (kind: FileKind) => Promise<readonly FileFieldInfo[]>;
  /** Lets the member choose one. */
  readonly pickFile?: (kind: FileKind) => Promise<DriveFile | undefined>;
  /** The lists offer the last files and the picker alone. */
  readonly isBrief?: boolean;
};

const texts = {
  Nimbra: { pick: "从Nimbra中选择", all: "查看全部Nimbra文件", icon: "space" },
  Lettrio: { pick: "从Lettrio中选择", all: "查看全部Lettrio", icon: "post" },
} as const;

/** What a text can take from the drive, as entries of menus and panels. */
export function useFileEntries(
  editor: () => Editor | undefined,
  sources: FileSources,
  chooseLocalFiles: () => void,
  /** The text keeps the place, and is not saved before. */
  awaitArrival: (bring: (put: Put) => Promise<void>) => Promise<void>,
) {
  const describeFiles = useFileFieldInfos();
  /** Nothing while they are read. */
  const recent = shallowReactive<Partial<Record<FileKind, readonly FileFieldInfo[]>>>({});

  // The editor is looked up at the click, not when the entry is made, since it may be missing or
  // another one by then.
  const insert = (info: FileFieldInfo): void => {
    const writing = editor();
    if (writing) insertions.file(writing, info);
  };
  async function choose(kind: FileKind): Promise<void> {
    // The choice is made before `awaitArrival` begins, so an open picker doesn't hold up saving.
    // Without a picker, or when nothing is chosen, the text is left alone.
    const file = await sources.pickFile?.(kind);
    if (!file) return;
    await awaitArrival(async (put) => {
      // Described before `put` is called, because the function given to `put` has to return its
      // content without waiting.
      const fields = (await describeFiles([file])).map((attrs) => ({ type: "fileField", attrs }));
      editor()?.view.focus();
      put(() => fields);
    });
  }

  return {
    /** When a list of them comes on view. */
    async loadRecent(kind: FileKind): Promise<void> {
      // A failed load keeps the list from before, or sets an empty one, so `isLoading` can't stay
      // true because of it. The list is replaced as a whole: the record is only shallowly reactive
      // and wouldn't notice a change inside it.
      recent[kind] = await (sources.loadRecentFiles?.(kind) ?? Promise.resolve([])).catch(() => recent[kind] ?? []);
    },
    // An empty list counts as loaded; only a kind that has never been set is loading.
    isLoading: (kind: FileKind): boolean => recent[kind] === undefined,
    // Gives three groups, some of which may be empty. For "Nimbra" with a picker and not brief
    // they are local and pick, then the recent files, then all. When brief, only pick and the
    // recent files are left.
    listEntries(kind: FileKind): MenuContent {
      const { pick, all, icon } = texts[kind];
      const { pickFile, isBrief } = sources;
      const files = (recent[kind] ?? []).map((info, index): MenuItem => ({
        key: `recent${index}`,
        name: info.fileName,
        iconClass: iconClassOf(info, kind === "Nimbra" ? 24 : 18),
        ...(index === 0 && { title: "最近文件" }),
        clickHandler: () => insert(info),
      }));
      // Shared by "pick" and "all": both open the same picker and differ only in their words and
      // place.
      const clickHandler = (): void => void choose(kind);
      return [
        [
          ...(kind === "Nimbra" && !isBrief
            ? [{ key: "local", value: "上传本地文件", icon: "upload", clickHandler: chooseLocalFiles } as const]
            : []),
          ...(pickFile ? [{ key: "pick", value: pick, icon, clickHandler }] : []),
        ],
        files,
        pickFile && !isBrief ? [{ key: "all", value: all, clickHandler }] : [],
      ];
    },
  };
}
export type FileEntries = ReturnType<typeof useFileEntries>;
