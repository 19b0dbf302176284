/*
 * Builds the login samples: the new-device page, a wrapping row of login steps shown by path, and
 * the answers that these ask of the services. Each login step gets its state through the query
 * string of its path, not through props.
 */
import { h } from "vue";
import type { CorpBrief, CorpItem } from "@/common/contract/corpManager";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import LoginSample from "@/renderer/pages/gallery/LoginSample.vue";
import OnlineKick from "@/renderer/pages/online_kick/OnlineKick.vue";

/**
 * The index becomes both corpid and vid in brief, and the first name also goes into the workCard
 * path, so reordering changes more than the list.
 */
const companies = ["澄屿精工科技有限公司", "Chengyu Europe GmbH", "北屿设计工作室", longName];

const brief: CorpBrief = {
  account: { uin: "7", nickname: "周雨桐", avatar: "", mobile: "13800138000" },
  corp_list: companies.map((name, place): CorpItem => ({
    name,
    corpid: String(place),
    vid: String(place),
    logo: "",
    acct_type: place === 2 ? 2 : 1,
    is_personal_corp: false,
  })),
};

export const loginAnswers = {
  "CorpManager.getCorpListFromCGI": () => brief,
  "UserSettingManager.autoLaunchEnabled": () => true,
  "LoginManager.getUserName": () => "周雨桐",
};

/**
 * A query fragment without a leading "?" or "&"; paths put "?" before it and join further
 * parameters with "&".
 */
const person = "vid=7&avatar=&corpLogo=&nickname=周雨桐";

export const newDevicePage = () =>
  h(OnlineKick, {
    newDevice: {
      location: "上海",
      system: "Linux",
      time: "1767139200",
      type: "扫码登录",
      device: longName,
      status: "0",
      uin: "7",
      kick_code: "",
    },
  });

export const loginPages = () =>
  h(
    "div",
    { style: "display: flex; flex-wrap: wrap; gap: 12px; padding: 8px; height: 100%; align-content: start" },
    [
      "/scanCode",
      "/scanCodeFollowHalyx?halyxAuthLoginError=true",
      "/loginSuccess?scanSource=tk",
      `/bindPhone?${person}`,
      `/workCard?${person}&corpName=${companies[0]}`,
      `/loginOpenDisk?${person}&scanSource=tk&corpsLength=2`,
    ].map((path) => h(LoginSample, { path })),
  );
