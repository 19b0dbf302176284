/** What the sample company is made of. */

const pairs = (text: string): ReadonlyArray<readonly [string, string]> =>
  text.split(", ").map((pair) => pair.split(" ") as [string, string]);

export const companyName = "澄屿精工科技有限公司";
export const secondCompanyName = "澄屿远航贸易有限公司";

/** The three years that its files are from: fixed, so that the same seed gives the same dates. */
export const lastDayS = Date.UTC(2026, 5, 30, 16) / 1000;
/**
 * That is 1095 days or 94 608 000 seconds earlier. Leap days are not counted, so with one in
 * between the span begins a day later than the same calendar day three years back.
 */
export const firstDayS = lastDayS - 3 * 365 * 86_400;

/** Parts of a person's name, each with its Latin spelling. */
export const surnames = pairs(
  "王 Wang, 李 Li, 张 Zhang, 刘 Liu, 陈 Chen, 杨 Yang, 赵 Zhao, 黄 Huang, 周 Zhou, 吴 Wu, 徐 Xu, 孙 Sun, 胡 Hu, 朱 Zhu, 高 Gao, 林 Lin, 何 He, 郭 Guo, 罗 Luo, 梁 Liang, 宋 Song, 郑 Zheng, 谢 Xie, 韩 Han, 欧阳 Ouyang, 诸葛 Zhuge",
);

/**
 * The pieces are joined before `pairs` splits them at each comma and space, so every piece but the
 * last must end in both. Without them the last pair of one piece and the first of the next would
 * run together. A Latin spelling must not contain a space, as the pair would get a third part.
 */
export const givenNames = pairs(
  "伟 Wei, 芳 Fang, 敏 Min, 静 Jing, 磊 Lei, 洋 Yang, 勇 Yong, 涛 Tao, 超 Chao, 宁 Ning, 秀英 Xiuying, 建国 Jianguo, " +
    "志强 Zhiqiang, 晓明 Xiaoming, 雪梅 Xuemei, 海燕 Haiyan, 文博 Wenbo, 子涵 Zihan, 雨桐 Yutong, 浩然 Haoran, 梓轩 Zixuan, " +
    "欣怡 Xinyi, 思远 Siyuan, 佳琪 Jiaqi, 明哲 Mingzhe, 婉清 Wanqing, 俊杰 Junjie, 若曦 Ruoxi, 天宇 Tianyu, 诗涵 Shihan, " +
    "国栋 Guodong, 美玲 Meiling, 春生 Chunsheng, 丽华 Lihua, 一诺 Yinuo, 晨曦 Chenxi, 立群 Liqun, 晓东 Xiaodong",
);

/**
 * Whole names instead of pairs: they have no second spelling, and parts like "van der" would not
 * survive the split at spaces. Accents, an apostrophe and letters beyond Latin-1 are among them.
 */
export const latinNames: readonly string[] = [
  "Anna Müller",
  "José García Márquez",
  "Siobhán O'Brien",
  "Zoë van der Berg",
  "Łukasz Wójcik",
  "François Lefèvre",
  "Emily Carter",
  "Daniel Okafor",
  "Priya Raman",
  "Björn Ångström",
  "Mateus Conceição",
  "Aylin Yıldız",
];

export const officeAddress = "杭州市滨江区江陵路 88 号 3 幢 12 层";

export const jobTitles: readonly string[] = [
  "工程师",
  "高级工程师",
  "主管",
  "经理",
  "总监",
  "专员",
  "助理",
  "架构师",
  "顾问",
  "实习生",
];

/** Departments by name, each with those below it. */
export interface DepartmentTree {
  /**
   * A department with nothing below it is an empty object, so a walk through the tree ends there
   * by itself. Keys keep the order in which they are written unless a name is a whole number,
   * which JavaScript would move to the front.
   */
  readonly [name: string]: DepartmentTree;
}

/**
 * Up to four levels deep, as from 研发中心 down to 自动化小组. Names with spaces, ampersands or brackets
 * need quotes as keys.
 */
export const departmentTree: DepartmentTree = {
  总经理办公室: {},
  研发中心: {
    平台架构部: { 存储组: {}, 网关组: {}, 数据库组: {} },
    终端产品部: { 桌面端组: {}, 移动端组: {}, 测试组: { 自动化小组: {}, 性能小组: {} } },
    算法与数据部: { 推荐算法组: {}, 数据平台组: {} },
    硬件工程部: { 结构设计: {}, "电路 & 固件": {} },
  },
  产品与设计中心: { 产品规划部: {}, 用户体验部: { 交互设计组: {}, 视觉设计组: {} } },
  市场与销售中心: {
    市场部: { 品牌组: {}, 渠道组: {} },
    销售部: { 华东大区: { "上海办事处（浦东）": {}, 杭州办事处: {} }, 华南大区: {}, 华北大区: {} },
    客户成功部: {},
  },
  供应链与制造部: { 采购部: {}, 生产计划部: {}, 质量管理部: {} },
  人力资源部: { 招聘组: {}, "薪酬福利 C&B": {} },
  财务与法务部: { 财务部: {}, 法务部: {} },
  "Munich Office": { "Sales EMEA": {}, "R&D Lab": {} },
};

/**
 * Flat, but of the same type, so that whatever walks the first tree can walk this one.
 */
export const secondDepartmentTree: DepartmentTree = { 进口部: {}, 出口部: {} };

/**
 * Some names hold a slash, a colon or quotation marks, which a space's name may have but a Windows
 * folder may not.
 */
export const sharedSpaceNames: readonly string[] = [
  "公司制度与公告",
  "新员工入职指南",
  "产品研发资料库",
  "桌面端 3.0 项目",
  "2026 年度预算（机密）",
  "华东大区销售部",
  "品牌与视觉素材",
  "客户交付文档",
  "供应商合同归档",
  "Munich Office – Shared",
  "质量体系 ISO 9001",
  "每周例会纪要",
  "硬件结构图纸",
  "招聘与面试",
  "法务合同模板",
  "用户研究报告",
  "渠道伙伴资料",
  "市场活动 · 春季发布会",
  "测试用例与缺陷分析",
  "数据平台周报",
  "Design Review",
  "生产排期/物料清单",
  "客户成功案例",
  "采购比价记录",
  "信息安全与审计",
  "培训课程录像",
  "董事会材料",
  "薪酬福利专项",
  "R&D Lab: Messdaten",
  "移动端 2.8 版本",
  "历史项目归档 2019–2023",
  "团建照片墙",
  "专利与知识产权",
  "售后服务手册",
  "杭州办事处日常",
  "算法评审",
  "财务报表",
  "媒体采访与新闻稿",
  "办公室装修方案",
  "“星火”创新大赛",
];

/**
 * Percent signs, number signs and ampersands are in here because they mean something in an address
 * and have to be encoded there.
 */
export const folderNames: readonly string[] = [
  "会议纪要",
  "合同",
  "设计稿",
  "归档",
  "原始数据",
  "对外发布",
  "Entwürfe",
  "客户反馈",
  "100% 完成",
  "待审批",
  "照片 & 视频",
  "第一季度",
  "第二季度",
  "第三季度",
  "第四季度",
  "C# 示例",
  "临时文件 (勿删)",
  "旧版本",
];

/** What files are about, the endings they have, and their usual size as powers of ten of a byte. */
export const fileKinds: ReadonlyArray<{
  readonly subjects: readonly string[];
  /**
   * Each brings its own dot and may have two, like `.tar.gz`. `.PNG` stands beside `.png` for code
   * that compares endings by case.
   */
  readonly endings: readonly string[];
  /**
   * Smallest exponent first. `[4, 7]` runs from 10 000 bytes to 10 million, and the 9.4 of the
   * videos is about 2.5 billion, more than a signed 32-bit number holds.
   */
  readonly sizes: readonly [number, number];
}> = [
  {
    subjects: ["需求说明书", "会议纪要", "验收报告", "岗位说明", "招标文件", "用户访谈记录", "Prüfbericht"],
    endings: [".docx", ".pdf", ".doc"],
    sizes: [4, 7],
  },
  {
    subjects: ["销售月报", "成本核算", "采购申请单", "差旅报销", "项目计划"],
    endings: [".xlsx", ".csv", ".xls"],
    sizes: [3.5, 7],
  },
  { subjects: ["产品路线图", "竞品分析", "培训讲义", "Quarterly Review"], endings: [".pptx", ".pdf"], sizes: [5.5, 8] },
  { subjects: ["现场照片", "组织架构图", "主视觉", "Screenshot"], endings: [".jpg", ".png", ".PNG", ".psd"], sizes: [4.5, 7.5] },
  { subjects: ["发布会视频", "操作演示", "客户采访"], endings: [".mp4", ".mov", ".mp3"], sizes: [6.5, 9.4] },
  { subjects: ["结构图", "装配图"], endings: [".dwg", ".step"], sizes: [5, 7.6] },
  { subjects: ["接口文档", "Release Notes", "日志", "README"], endings: [".md", ".txt", ".log", ""], sizes: [0.5, 5] },
  { subjects: ["备份", "源文件", "交付包"], endings: [".zip", ".7z", ".tar.gz"], sizes: [5, 9] },
];

/** Names that paths, addresses, markup and database statements are easily broken by. */
export const awkwardFileNames: readonly string[] = [
  '"最终版"报价单.xlsx',
  "it's final – O'Brien.docx",
  "增长 100%.pptx",
  "50%25 off.txt",
  "C# 与 F# 入门.pdf",
  "#待办.txt",
  "a&b=c;d+e.csv",
  "  前后有空格  .txt",
  "<b>粗体</b>.html",
  "[草稿] {v2} (3).docx",
  "100 %.dat",
  ".隐藏配置",
  "无后缀文件",
  "多个.点.的.名字.tar.gz",
  "表情 🎉 庆祝.png",
  "Cafe\u0301 Menu.pdf",
  "Café Menu.pdf",
  "'; drop table File; --.sql",
  "con.txt",
  "~$临时.docx",
];

/**
 * Titles of online documents, which carry no file ending.
 */
export const documentTitles: readonly string[] = [
  "项目周报",
  "需求评审记录",
  "值班表",
  "团建报名",
  "供应商联系人",
  "Sprint 复盘",
  "竞品功能对比 & 打分",
  "Onboarding Checklist",
];
