import type { LoginReport, ReportData } from "@/common/contract/loginManager";
import type { Calls } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import type { StandAlone } from "@/common/standAlone";
import type { InvokeShell } from "@/node/lib/invoke";
import type { EventCenter } from "@/node/lib/serviceEvents";
import type { LoginAccount } from "@/node/service/login/LoginAccount";

/** The usage events of the numbered reports. The others are only counted. */
const events: Readonly<Record<number, string>> = {
  0: "nimbra_login_relogin",
  2: "nimbra_login_followHalyxLoginFail",
  5: "nimbra_login_autoLoginCycle",
  6: "nimbra_login_autoLoginInLoginWindow",
  9: "nimbra_login_cgiFail",
  10: "nimbra_login_halyxGetVidFail",
  11: "nimbra_login_scanCode",
  12: "nimbra_login_scanCodeSucc",
  13: "nimbra_login_scanCodeFail",
  14: "nimbra_login_scanCodeSuccForHX",
  15: "nimbra_login_scanCodeSuccForTK",
  17: "nimbra_login_fetchCorpListFailAfterTKLogin",
  18: "nimbra_login_getTKLoginCorpTicketFail",
  19: "nimbra_login_autoLoginCycle",
  20: "nimbra_login_20022",
  21: "nimbra_login_20042",
  22: "nimbra_login_20022",
  23: "nimbra_login_20042",
  24: "nimbra_login_autoLoginInLoginWindow",
  25: "nimbra_login_c",
  26: "nimbra_login_c_succ",
  27: "nimbra_login_c_fail",
  28: "nimbra_login_errorSence",
  29: "nimbra_login_notOpenDisk",
};

type Needs = {
  readonly account: LoginAccount;
  readonly invokeShell: InvokeShell;
  readonly standAlone: StandAlone;
  readonly preference: Preference;
  readonly events: EventCenter;
  readonly count: Calls["ReportManager.moniterNoAuth"];
};

type Who = { readonly corpId?: string; readonly vid?: string };

/** Tells how sign-ins go. A report that fails changes nothing for its caller. */
export class LoginReports {
  private readonly log = new Logger("node/service/LoginReports");

  constructor(private readonly needs: Needs) {
    const { events } = needs;
    events.on("SIGN_IN_FAILED", (errCode) => void this.reportLoginIDKey({ sublogid: 9, reportInLaunch: false }, { errCode }));
    events.on("TOKEN_REFUSED", () => void this.reportLoginInfoToLumiq("nimbra_login_autoLoginBySelf"));
  }

  async reportLoginIDKey(report: LoginReport, data: ReportData = {}): Promise<void> {
    const { sublogid, reportToLumiq = true, onlyReportToLumiq = false, reportToLumiqRealTime, reportInLaunch = true } = report;
    try {
      if (!reportInLaunch && (await this.needs.invokeShell("mainService.getIsAutoRun", [], true))) return;
      if (!onlyReportToLumiq) this.needs.count({ sublogid }, { biz: "login_IDKey" });
      const event = events[sublogid];
      if (event && (reportToLumiq || onlyReportToLumiq)) await this.reportLoginInfoToLumiq(event, data, reportToLumiqRealTime);
    } catch (error) {
      this.log.error("reportLoginIDKey fail", error);
    }
  }

  async reportLoginInfoToLumiq(event: string, data: ReportData = {}, isRealTime = false): Promise<void> {
    try {
      const isStandalongLogin = await this.needs.standAlone.checkIsStandalongLogin();
      const { corpId = "", vid = "" } = await this.findMember(isStandalongLogin);
      const fields = { expectCorpId: corpId, expectVid: vid, isStandalongLogin, ...data };
      if (isRealTime) lumiq.onRealTimeEvent(event, fields);
      else lumiq.onEvent(event, fields);
    } catch (error) {
      this.log.error("reportLoginInfoToLumiq fail", error);
    }
  }

  /** Whom the sign-in is about: the signed-in member, else that of the host app, else the last one who was signed in. */
  private async findMember(isStandalone: boolean): Promise<Who> {
    const { corpId, vid } = this.needs.account.session;
    if (corpId && vid) return { corpId, vid };
    if (!isStandalone) {
      const reply = await this.needs.invokeShell("mainService.halyx_getVid", [{ isNotNeedCode: true }], true).catch(() => null);
      if (reply?.ret === 0 && reply.data) return { corpId: String(reply.data.corpId), vid: String(reply.data.vid) };
    }
    const last = await this.needs.preference.get<string>("client_lastLoginInfoForLoginReport");
    return last ? (JSON.parse(last) as Who) : { corpId, vid };
  }
}
