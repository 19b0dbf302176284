/*
 * English for the program's windows and menus, and for messages about a failed start, a full disk,
 * several installed versions or a crash. Short labels and long sentences alike are found by an
 * exact match of their Chinese text, punctuation included.
 */
import type { windows as sameKeys } from "@/common/texts/zh-TW/windows";

/**
 * A key is looked up with its mark still in it, and the value goes into the English text
 * afterwards. So "没有权限读写{x}" with `{ x: "/tmp" }` gives "You don't have permission to read and
 * write /tmp", while a key already filled in would match no entry and appear in Chinese.
 */
export const windows: Record<keyof typeof sameKeys, string> = {
  Nimbra无法启动: "Nimbra can't start",
  "没有权限读写{x}": "You don't have permission to read and write {x}",
  最小化: "Minimize",
  最大化: "Maximize",
  向下还原: "Restore",
  页面意外关闭: "This page closed unexpectedly",
  后退: "Back",
  前进: "Forward",
  磁盘空间不足: "Not enough disk space",
  "电脑磁盘空间不足，可能引起程序运行错误，请尝试清理磁盘空间":
    "This computer is running out of disk space, which can make the program fail. Free up some space.",
  "当前已打开非本账号的Nimbra，请关闭后再打开": "Nimbra is open with another account. Close it and try again.",
  "当前Halyx版本过低，可能影响Nimbra和Lettrio的正常使用，请升级Halyx。":
    "This version of Halyx is too old for Nimbra and Lettrio to work properly. Upgrade Halyx.",
  立即升级: "Upgrade now",
  "原文件夹已被移除，无法访问之前的路径，点击确认将回到空间首页":
    "The folder has been removed. You will be taken back to the top of the space.",
  打开主窗口: "Open main window",
  关闭窗口: "Close window",
  退出Nimbra: "Quit Nimbra",
  退出Lettrio: "Quit Lettrio",
  打开用户文件目录: "Open the folder of user data",
  撤销: "Undo",
  重做: "Redo",
  剪切: "Cut",
  全选: "Select all",
  打开dez: "Open dez",
  打开路由页面: "Open the routing page",
  强制进入独立版: "Always run without Halyx",
  上传日志: "Upload the log",
  "上传日志文件失败，请重试": "Failed to upload the log. Try again.",
  "请点击按钮复制以下内容并发给开发哥哥，谢谢": "Copy the following with the button and send it to the developers. Thank you.",
  复制并关闭: "Copy and close",
  打开强制进入独立版需要重启应用: "The program has to start again to run without Halyx.",
  "检测到本地安装多个版本Nimbra，会影响盘符功能正常运行，建议删除以下版本":
    "Several versions of Nimbra are installed, which disturbs the drive in Finder. Delete these versions:",
  关闭强制进入独立版需要重启应用: "The program has to start again to follow Halyx.",
  "Nimbra异常，点击「确认」后将重启并恢复": "Something went wrong. Nimbra will restart and recover.",
  Nimbra异常: "Something went wrong",
  "Nimbra监测到严重的问题，这将导致您无法使用网盘，请到官网（链接）下载并更新到最新版":
    "Nimbra has found a serious problem and can't work until it is updated. Download the newest version from the website.",
};
