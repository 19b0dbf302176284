/*
 * Gives the system dialog two fixed questions, a message and a file choice, and a shell that
 * answers its calls from memory. Nothing here touches the disk.
 */
import type { FileQuestion, MessageQuestion } from "@/common/contract/systemDialog";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import type { DialogShell } from "@/renderer/pages/systemDialog/dialogShell";

export const systemMessage: MessageQuestion = {
  kind: "message",
  title: "Nimbra",
  type: "warning",
  hasAppIcon: false,
  buttons: ["确定", "取消"],
  defaultId: 0,
  message: longName,
  detail: "删除后，文件会被移动到回收站",
};

export const systemFiles: FileQuestion = {
  kind: "files",
  title: "另存为",
  files: true,
  folders: true,
  multiple: false,
  canCreateFolders: true,
  buttonLabel: "保存",
  filters: [{ name: "PDF", extensions: ["*"] }],
  folder: "/home",
  places: [{ name: "文稿", path: "/home" }],
};

export const systemShell: DialogShell = {
  question: async () => systemMessage,
  ready: async () => {},
  // Echoes the path it was asked for and returns the same three entries for each folder. The index
  // sets the values: "a.pdf", at 1, is a file of 500,000 bytes, changed at 1e12 ms, in 2001.
  list: async (path) => ({
    path,
    parent: "/",
    canWrite: false,
    entries: ["文件夹", "a.pdf", longName].map((name, at) => ({
      name,
      isFolder: at === 0,
      sizeBytes: at * 5e5,
      changedAtMs: at * 1e12,
    })),
  }),
  isThere: async () => false,
  createFolder: async (folder, name) => `${folder}/${name}`,
  answer: async () => {},
};
