/*
 * Gives the gallery its shared texts: an overlong name and two menus as groups of entries. An
 * entry has a `key` and a label, and may have a description, children or a disabled state.
 */
import type { MenuContent } from "@/renderer/components/overlay/menuItems";

/**
 * 29 characters seven times make 203, cut to 200, so the last "题库）" is missing.
 */
export const longName = "华东大区渠道伙伴年度培训与认证资料（含讲师手册与考核题库）".repeat(7).slice(0, 200);

export const fileMenu: MenuContent = [
  [
    { key: "open", value: "打开" },
    { key: "openWith", value: "使用默认应用打开", desc: "可下载，不可上传文件" },
    { key: "paste", value: "粘贴", disable: true },
  ],
  [
    {
      key: "upload",
      value: "上传",
      children: [
        { key: "file", value: "文件" },
        { key: "folder", value: "文件夹" },
      ],
    },
    { key: "named", name: longName },
  ],
  [{ key: "delete", value: "删除" }],
];

export const levels: MenuContent = [
  [
    { key: 2, value: "可编辑", desc: "可上传、下载、更新文件" },
    { key: 1, value: "可下载", desc: "可下载，不可上传文件" },
    { key: 4, value: "仅预览", desc: "仅可预览，不可下载文件" },
  ],
  [{ key: 255, value: "移除成员" }],
];
