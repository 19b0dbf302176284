import type { CorpMember } from "@/common/contract/accountServices";
import type { ServiceOf } from "@/common/contract/calls";
import { Vorlix_ActiveFunc } from "@/common/wire/directory";
import {
  diskmng,
  Vorlix_ActiveReq,
  Vorlix_GetSettingReq,
  type Vorlix_ActiveRsp,
  type Vorlix_GetSettingRsp,
} from "@/node/model/logic_model/diskmng";
import type { SignIn } from "@/node/service/login/SignIn";

/** Whether and how the company uses its drive. */
export class ActiveHalyxManager implements ServiceOf<"ActiveHalyxManager"> {
  constructor(private readonly signIn: SignIn) {}

  getSetting({ corpid, vid }: CorpMember): Promise<Vorlix_GetSettingRsp> {
    return diskmng.getsetting(this.signIn.rest, new Vorlix_GetSettingReq({ corpid: String(corpid), vid }));
  }

  activeHalyx({ corpid, vid }: CorpMember): Promise<Vorlix_ActiveRsp> {
    const request = new Vorlix_ActiveReq({ func: Vorlix_ActiveFunc.kActiveHalyx, corpid: String(corpid), vid });
    return diskmng.active(this.signIn.rest, request);
  }
}
