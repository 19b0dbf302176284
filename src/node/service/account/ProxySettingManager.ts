import { isDeepStrictEqual } from "node:util";
import type { ServiceOf } from "@/common/contract/calls";
import type { ProxySetting as ProxyFields } from "@/common/contract/mainService";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { Proxy } from "@/common/node/Proxy";
import type { InvokeShell } from "@/node/lib/invoke";
import { ProxySetting, type ProxySettingController } from "@/node/model/db_model/public_domain_model/ProxySetting";

/** How the user reaches the network: kept here, and used by service, shell and windows. */
export class ProxySettingManager implements ServiceOf<"ProxySettingManager"> {
  private readonly log = new Logger("node/service/ProxySettingManager");
  private readonly events = new Events<{ update: () => void }>();
  private isFirstRead = true;

  constructor(
    private readonly settings: ProxySettingController,
    private readonly proxy: Pick<Proxy, "updateProxy">,
    private readonly invokeShell: InvokeShell,
  ) {}

  /** After each change of the setting. */
  onUpdate(listener: () => void): Undo {
    return this.events.on("update", listener);
  }

  /** The host app's setting counts first. A member who follows no host app has only the stored one. */
  async get(): Promise<ProxyFields> {
    const ofHost = this.isFirstRead && (await this.invokeShell("mainService.halyx_getHalyxProxyConfig", [true], true));
    this.isFirstRead = false;
    return ofHost || (await this.settings.getOne()) || new ProxySetting();
  }

  async update(setting?: ProxyFields): Promise<void> {
    if (!setting) return;
    try {
      const stored = await this.settings.getOne();
      const next = Object.assign(new ProxySetting(), pick(setting), { id: stored?.id });
      if (isDeepStrictEqual(next, stored)) return; // the host app tells its setting at every start
      await this.settings.save(next);
      this.apply();
    } catch (error) {
      this.log.error("update proxySetting error:", error);
    }
  }

  async updateStandAlone(): Promise<void> {
    this.apply();
  }

  private apply(): void {
    this.proxy.updateProxy();
    void this.invokeShell("mainService.updateProxy", []);
    this.events.emit("update");
  }
}

const pick = ({ switch: isOn, type, host, port, username, password }: ProxyFields): ProxyFields => ({
  switch: isOn,
  type,
  host,
  port: Number(port) || port, // as the store gives it back
  username,
  password,
});
