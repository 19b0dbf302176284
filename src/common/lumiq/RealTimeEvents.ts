import type { Interceptor, Lumiq, Post } from "@quorvane/lumiq-node";
import { DeviceIdUtils } from "@/common/DeviceIdUtils";
import { Logger } from "@/common/logsink";
import { hideSecretsIn } from "@/common/logsink/hideSecretsIn";
import { lumiq, type UsageFields } from "@/common/lumiq";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { Preference } from "@/common/node/Preference";
import type { ReportServices } from "@/common/reportServices";
import type { StandAlone } from "@/common/standAlone";

/** An event is not worth a longer wait. */
const silenceMs = 2000;

/** Usage events that go to the maker's service at once, past the drive service. One a process; its first event starts it. */
export class RealTimeEvents {
  private readonly log = new Logger("lumiq");
  private starting?: Promise<typeof Lumiq>;
  private added = 0;
  private sent = 0;

  constructor(
    private readonly preference: Preference,
    private readonly mode: Pick<StandAlone, "checkIsStandalongLogin">,
    private readonly services: Pick<ReportServices, "usageHosts" | "usageKey">,
    private readonly road: Pick<HttpRoad, "open">,
  ) {}

  async report(name: string, fields: UsageFields): Promise<void> {
    try {
      this.starting ??= this.init();
      (await this.starting).onRealTimeEvent(name, hideSecretsIn({ ...fields }));
    } catch (error) {
      this.starting = undefined; // the next event tries again
      this.log.error("onRealTimeEvent fail ", error);
    }
  }

  private async init(): Promise<typeof Lumiq> {
    const [{ Lumiq }, mac, isStandalone] = await Promise.all([
      import("@quorvane/lumiq-node"),
      DeviceIdUtils.getDeviceId(this.preference),
      this.mode.checkIsStandalongLogin(),
    ]);
    const { usageKey, usageHosts: hosts } = this.services;
    const post: Post = async (address, body) => {
      const { status, body: answer } = await this.road.open(address, { method: "POST", body, silenceMs });
      answer.resume();
      if (status >= 300) throw new Error(`the usage service has answered with status ${status}`);
    };
    Lumiq.init(usageKey, { enableDebug: false, enableHttps: false, versionCode: version, mac, hosts, post });
    Lumiq.addInterceptor(this.describeSender(Number(isStandalone), Number(isABTestAUser(mac))));
    return Lumiq;
  }

  private describeSender(isStandAlone: number, isABTestA: number): Interceptor {
    return {
      onAddEvent: (event) => {
        const { corpId, nimbraUin: vlUin, vid: vlVid } = lumiq.getIdentity();
        const sender = { A9: OSUtils.isMacOs() ? "MAC" : "WIN", A10: OSUtils.version(), corpId, vlUin, vlVid };
        for (const [name, value] of Object.entries({ ...sender, isStandAlone, isABTestAUser: isABTestA }))
          event.addParam(name, value);
        this.added++;
        this.log.info("onEvent ", event.name, event.params);
      },
      onSendSuccess: ({ length }) => {
        this.sent += length;
        this.log.info(`onSendSuccess count[${length}] sended-total[${this.sent}] added-total[${this.added}]`);
      },
      onSendFail: ({ length }, error) => this.log.info(`onSendFail count[${length}]`, error),
    };
  }
}

/** Half of all devices, told by the last digit of their id. */
const isABTestAUser = (deviceId: string): boolean => deviceId.length > 1 && /[0-7]$/.test(deviceId);
