import type { windows as sameKeys } from "@/common/texts/zh-TW/windows";

export const windows: Record<keyof typeof sameKeys, string> = {
  最小化: "Minimize",
  最大化: "Maximize",
  向下还原: "Restore",
  页面意外关闭: "This page closed unexpectedly",
  后退: "Back",
  前进: "Forward",
  磁盘空间不足: "Not enough disk space",
  "电脑磁盘空间不足，可能引起程序运行错误，请尝试清理磁盘空间":
    "This computer is running out of disk space, which can make the program fail. Free up some space.",
  "当前已打开非本账号的Nimbra，请关闭后再打开": "Nimbra is open for another account. Close it first, then open it again.",
  "当前Halyx版本过低，可能影响Nimbra和Lettrio的正常使用，请升级Halyx。":
    "This version of Halyx is too old for Nimbra and Lettrio to work properly. Upgrade Halyx.",
  立即升级: "Upgrade now",
  "原文件夹已被移除，无法访问之前的路径，点击确认将回到空间首页":
    "The folder has been removed. You will be taken back to the top of the space.",
};
