/*
 * Gets the client's configuration and pop-up notices, and reports closed ones, through a single
 * server call whose `func` tells what is wanted. Those requests go through `ask`; the admin
 * server's settings come from the shell instead. No answer is kept, so each call asks anew.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { PopUpReport } from "@/common/contract/configManager";
import type { AdminServerConfig } from "@/common/contract/mainService";
import { Vorlix_ConfigFunc } from "@/common/wire/fileServices";
import type { InvokeShell } from "@/node/lib/invoke";
import {
  disk,
  Vorlix_GetConfigReq,
  type Vorlix_GetConfigRsp,
  type Vorlix_GetConfigRsp_PopUp,
} from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** How the company has set up the client, and the maker's notices to its members. */
export class ConfigManager implements ServiceOf<"ConfigManager"> {
  constructor(
    private readonly signIn: SignIn,
    private readonly invokeShell: InvokeShell,
  ) {}

  getConfig(): Promise<Vorlix_GetConfigRsp> {
    return this.ask({ func: Vorlix_ConfigFunc.kGetConfig });
  }

  async getAdConfig(): Promise<readonly Vorlix_GetConfigRsp_PopUp[]> {
    return (await this.ask({ func: Vorlix_ConfigFunc.kGetPopUps })).pop_ups;
  }

  /**
   * An empty list is sent like any other, and the reply is dropped: a caller learns only whether
   * the request failed.
   */
  async closeAd({ list, needReport = false, onlyReport = false }: PopUpReport): Promise<void> {
    const task_ids = list.map(({ task_id }) => task_id);
    await this.ask({ func: Vorlix_ConfigFunc.kClosePopUps, task_ids, need_report: needReport, only_report: onlyReport });
  }

  halyx_getHalyxAdminServerConfig(): Promise<AdminServerConfig | "" | undefined> {
    return this.invokeShell("mainService.halyx_getHalyxAdminServerConfig", [true], true);
  }

  /**
   * The identity is read at each call and spread last, so no field given by a caller can replace
   * it.
   */
  private ask(fields: Partial<Vorlix_GetConfigReq>): Promise<Vorlix_GetConfigRsp> {
    const { rest, identity } = this.signIn;
    return disk.getconfig(rest, new Vorlix_GetConfigReq({ ...fields, ...identity }));
  }
}
