/*
 * English for the file preview: load failures, the password prompt and the viewer's controls.
 */
import type { preview as sameKeys } from "@/common/texts/zh-TW/preview";

/**
 * With `{ x: 50 }` the last entry reads "Zoom 50%"; a mark that gets no value stays as written.
 */
export const preview: Record<keyof typeof sameKeys, string> = {
  该文件暂不支持预览: "There is no preview for this file.",
  "预览加载异常，": "The preview didn't load. ",
  点击刷新: "Refresh",
  此文件受密码保护: "This file is protected by a password.",
  输入密码: "Enter the password",
  密码错误: "Wrong password",
  复制链接: "Copy link",
  上一个: "Previous",
  下一个: "Next",
  放大: "Zoom in",
  缩小: "Zoom out",
  适合窗口: "Fit to window",
  原始大小: "Original size",
  旋转: "Rotate",
  "最近更新：{x}，{y}": "Updated {x}, {y}",
  "缩放比例 {x}%": "Zoom {x}%",
};
