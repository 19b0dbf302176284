import type { SQLiteHelper } from "@quorvane/nm-db";
import type { ProxySetting as ProxySettingFields } from "@/common/contract/mainService";
import type { Sealer } from "@/common/node/sealer";

/** How the user reaches the network; its fields are the columns. */
export class ProxySetting implements ProxySettingFields {
  id?: number;
  switch: ProxySettingFields["switch"] = "off";
  type: ProxySettingFields["type"] = "http";
  host = "";
  port: number | string = 80;
  username = "";
  password = "";
}

/** Keeps one row: whoever saves a new setting gives it the `id` of the stored one. */
export class ProxySettingController {
  constructor(
    private readonly repository: Promise<SQLiteHelper>,
    private readonly sealer: Sealer,
  ) {}

  async getOne(): Promise<ProxySetting | undefined> {
    const setting = await (await this.repository).queryEntity(ProxySetting, "select *from ProxySetting order by id desc");
    if (setting) setting.password = this.sealer.unseal(setting.password);
    return setting;
  }

  async save(setting: ProxySetting): Promise<void> {
    const row = Object.assign(new ProxySetting(), setting, { password: this.sealer.seal(setting.password) });
    await (await this.repository).insertEntity("ProxySetting", row);
    setting.id = row.id;
  }
}
