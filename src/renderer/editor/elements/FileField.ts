/*
 * Defines the inline node that shows a file, folder or online document as an icon and a name. Its
 * attributes are all strings and travel through HTML as data attributes: what is rendered into
 * them is parsed back when the markup is read again.
 */
import { Node } from "@tiptap/core";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import { getDocIconClass, getFileClassOfExt } from "@/renderer/items/fileClasses";
import { FileType } from "@/renderer/items/DriveConstants";

/**
 * Both the list of attributes and their defaults: a key added here is parsed, checked as a string
 * and rendered without further code.
 */
const empty = {
  fileName: "",
  fileType: "Nimbra",
  fileExt: "",
  fileId: "",
  spaceId: "",
  folderId: "",
  fileUrl: "",
  /** While it goes up. */
  uploadId: "",
} satisfies Record<keyof FileFieldInfo | "uploadId", string>;

/**
 * By `fileExt`, for "Lettrio" only. An extension that isn't listed gets the icon of "doc".
 */
const documentTypes: Readonly<Record<string, number>> = {
  doc: FileType.kEntryWordV2,
  xls: FileType.kEntryExcelV2,
  form: FileType.kEntryCollectTableV2,
};

/** 16 px high, in a line of text. */
export const iconClassOf = ({ fileType, fileExt }: Pick<FileFieldInfo, "fileType" | "fileExt">, size = 16): string =>
  fileType === "Lettrio"
    ? getDocIconClass(documentTypes[fileExt] ?? FileType.kEntryWordV2, size)
    : `nb_file nb_file_${fileExt === "folder" ? "folder" : getFileClassOfExt(fileExt) || "other"}${size}`;

/** A file, folder or document within a line. */
export const FileField = Node.create({
  name: "fileField",
  group: "inline",
  inline: true,
  atom: true,
  selectable: false,
  addAttributes: () =>
    Object.fromEntries(
      Object.entries(empty).map(([name, value]) => [
        name,
        {
          default: value,
          validate: "string",
          parseHTML: (element: HTMLElement) => element.dataset[name] ?? value,
          // Must match how `dataset` spells names: `fileName` is written as `data-file-name`,
          // which `dataset.fileName` reads. The tag rule below relies on that spelling too.
          renderHTML: (attributes: typeof empty) => ({
            [`data-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`]: attributes[name as keyof typeof empty],
          }),
        },
      ]),
    ),
  parseHTML: () => [{ tag: "span[data-file-name]" }],
  renderHTML: ({ node, HTMLAttributes }) => [
    "span",
    { class: "nb_fileField", title: String(node.attrs["fileName"]), ...HTMLAttributes },
    ["i", { class: iconClassOf(node.attrs as FileFieldInfo) }],
    String(node.attrs["fileName"]),
  ],
  renderText: ({ node }) => `[文件] ${node.attrs["fileName"]}`,
});
