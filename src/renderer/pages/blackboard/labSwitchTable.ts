type LabSwitch = {
  readonly key: string;
  readonly name: string;
  readonly tip: string;
  readonly command: string;
  /** The value that counts as on. Commands without one only do something. */
  readonly onAt?: 0 | 1;
};

/** What is not settled yet and can be tried. */
export const labSwitchTable: readonly LabSwitch[] = [
  {
    key: "hide_floor",
    name: "显示楼层号",
    tip: "开启后，会展示帖子楼层号。",
    command: "/blackboard showfloor on|off",
    onAt: 0,
  },
  {
    key: "hide_markdown_rendering",
    name: "复杂样式渲染",
    tip: "开启后，会使用新的消息渲染引擎，支持 > 引用、有序无序列表等样式。",
    command: "/blackboard markdown-rendering on|off",
    onAt: 0,
  },
  {
    key: "enable_notification",
    name: "新帖子推送",
    tip: "开启后，新帖子通知会同时推送系统消息通知。",
    command: "/blackboard enable-notification on|off",
    onAt: 1,
  },
  {
    key: "dark_mode",
    name: "深色侧栏",
    tip: "开启后，侧边栏会使用深色外观。",
    command: "/blackboard darkmode on|off",
    onAt: 1,
  },
  { key: "enable_task", name: "启用任务清单", tip: "触发后，在当前dez启用任务清单。", command: "/blackboard tasks" },
  { key: "upload_log", name: "上传日志", tip: "触发后，会上传当前dez日志。", command: "/blackboard log" },
];
