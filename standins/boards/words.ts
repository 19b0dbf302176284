/** What the sample's boards are about. */
export const boardNames: readonly string[] = [
  "桌面端 3.0 进度",
  "用户反馈与答疑",
  "Munich Office",
  "新员工答疑",
  "读书会",
  "设计走查",
];

export const openings: readonly string[] = [
  "本周的版本已经发到测试环境，大家有空帮忙看一下登录和同步。",
  "客户反馈：从旧版本升级以后，收藏夹的顺序变了。\n复现步骤：\n1. 升级\n2. 打开收藏夹",
  "明天下午三点评审新的首页，地点 12 层会议室。",
  "Heads-up: the staging server restarts tonight at 22:00.",
  "整理了一份**常见问题**，欢迎补充。",
  "这个接口返回 `ret: -9010` 是什么意思？",
  "上周的问题都关掉了，剩下两个排到下个版本。",
  "参考链接：https://www.example.com/guide?lang=zh 第三节。",
  "谁有上次访谈的录音？",
  "// 这一行是备注\n正文在这里",
  "性能数据出来了：冷启动 1.2 s，比上个版本快 _三成_。",
  "周五团建，报名请回复本帖。",
];

export const replies: readonly string[] = [
  "收到，我来看。",
  "已经修好了，下个版本带上。",
  "+1",
  "Thanks, works for me now.",
  "能截个图吗？",
  "我这边没有复现，系统是 Debian 12。",
  "辛苦了！",
  "这个放到周会上讨论吧。",
];
