/*
 * English for spaces: their names, permissions and storage periods, and the notices about synced
 * files that did not reach the server.
 */
import type { spaces as sameKeys } from "@/common/texts/zh-TW/spaces";

/**
 * In the notice about a renamed space, `{x}` is the folder to empty and `{y}` the one to fill.
 * Swapping them would send members the wrong way, and the test on values would still pass, since
 * it asks only whether each mark occurs somewhere in the text.
 */
export const spaces: Record<keyof typeof sameKeys, string> = {
  全员共享: "Team Files",
  共享空间: "Shared space",
  暂无共享空间: "No shared spaces",
  空间: "Space",

  "部分文件尚未上传，仍保留在本机文件夹：{x}":
    "Some files were not uploaded. They are still in this folder on your computer: {x}",

  部分内容未上传: "Some items were not uploaded",
  "只有空间文件夹中的内容会上传。请将以下内容移到相应的空间文件夹：{x}":
    "Only what is in the folder of a space is uploaded. Please move this to the folder of its space: {x}",
  "该空间已更名。请将“{x}”中的内容移到文件夹“{y}”": "The space was renamed. Please move what is in “{x}” to the folder “{y}”",

  同步文件夹已恢复为较早的版本: "The sync folder was restored to an earlier state",
  "与服务器不一致的文件未上传，已移至本机文件夹：{x}":
    "Files that differ from the server were not uploaded. They are now in this folder on your computer: {x}",

  无法同步到该磁盘: "Files can't be synced to this disk",
  "该磁盘会更改文件名称，请将文件存储位置移到其他磁盘：{x}":
    "The disk changes the names of files. Please move the storage location to another disk: {x}",
  文件夹替换未完成: "The folder was not replaced",
  "新上传的内容保留在文件夹：{x}": "What you uploaded is in this folder: {x}",

  未知权限: "Unspecified permission",
  可下载: "Allow Download",
  可编辑: "Allow Edit",
  管理员: "Admin",
  仅预览: "View Only",
  无权限: "No permission",
  "可下载，不可上传文件": "Allow download; upload restricted",
  "可上传、下载、更新文件": "Allow upload, download and edit",
  "仅可预览，不可下载文件": "Allow view; download restricted",
  "15天": "15 Days",
  "30天": "30 Days",
  "90天": "90 Days",
  永久存储: "Indefinite",
};
