/** What the sample's boards are about, by who may read them. */
export const boardNames = {
  company: [
    "桌面端 3.0 进度",
    "用户反馈与答疑",
    "新员工答疑",
    "读书会",
    "设计走查",
    "Release Notes",
    "性能优化",
    "摄影与徒步",
    "食堂建议",
    "质量月",
    "开源组件清单",
    "English Corner",
    "访客与会议室",
    "竞品观察",
    "数据看板",
    "班车路线",
    "安全通报",
    "Accessibility",
  ],
  /** Each with the department whose board it is. */
  teams: [
    ["存储组周报", "存储组"],
    ["Munich Office", "Munich Office"],
    ["华东大区线索", "华东大区"],
    ["招聘进展", "人力资源部"],
    ["算法评审", "算法与数据部"],
    ["合同模板", "法务部"],
  ],
  private: ["架构委员会", "年度预算", "重点客户：海蓝", "搬迁筹备", "薪酬方案"],
  archived: ["桌面端 2.0 进度", "2024 年会", "旧机房迁移", "Beta 测试"],
} as const;

/**
 * Several of these texts carry marks that a text renderer has to get right: line breaks, numbered
 * and dashed lists, bold and italic marks, backticks, a quotation, a link in mid-sentence and a
 * first line that begins with two slashes. The last one says its own rule: underscores within a
 * name must not turn into italics.
 */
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
  "> 先让它对，再让它快\n同意。",
  "- 登录\n- 同步\n- 预览\n三块都过了一遍，问题记在表里。",
  "snake_case_name 和 another_name 不应该变成斜体。",
];

/**
 * One line each, without lists or other marks. The shortest is a sign and a digit and holds no
 * ordinary word.
 */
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

export const tagTexts: readonly string[] = ["待跟进", "已解决", "需求", "Bug", "本周"];

export const taskTitles: readonly string[] = [
  "补充登录页的测试",
  "整理客户反馈",
  "更新依赖",
  "写发布说明",
  "Fix flaky upload test",
  "评审接口设计",
  "准备周五的演示",
  "核对翻译",
];
