/*
 * English for updating the program: progress, restarting, and what to do by hand when a download
 * is slow or an update fails.
 */
import type { updates as sameKeys } from "@/common/texts/zh-TW/updates";

/**
 * `{0}` takes the first value of a list. With `["download"]` the notice ends in "You can download
 * and run the installer.", so what is put in must be a verb in lower case.
 */
export const updates: Record<keyof typeof sameKeys, string> = {
  "当前客户端版本过低，更新后可继续使用": "This version is too low. Update it first and try again.",
  重启并安装更新: "Restart & Install Updates",
  立即更新: "Update Now",
  "正在下载更新...": "Downloading...",
  下载完成: "Download completed",
  重启应用完成更新: "Restart App for Updates",
  "检测到当前下载进度缓慢，可尝试{0}手动更新": "The download is slow. You can {0} and run the installer.",
  "如遇更新失败，可尝试{0}手动更新": "If the update fails, {0} and run the installer.",
  直接下载安装程序: "download",
  更新版本: "Update Version",
  更新失败: "Update failed",
  下载安装程序: "Download Installer",
  "系统限制导致更新失败，请尝试直接下载安装程序手动更新":
    "Update failed due to system restriction. Download and run the installer.",
  "网络环境异常，无法完成更新，请尝试直接下载安装程序手动更新":
    "Network unavailable and update failed. Download and run the installer.",
  "更新失败，请尝试直接下载安装程序手动更新": "Update failed. Download and run the installer.",
  "Nimbra遇到异常无法正常运行，请到官网下载最新版Halyx安装恢复使用":
    "Nimbra has a problem and can't run properly. Install the latest Halyx from its website to repair it.",
};
