/*
 * Asks the drive service for the company's drive settings, using the connection of the current
 * sign-in.
 */
import type { CorpMember } from "@/common/contract/accountServices";
import type { ServiceOf } from "@/common/contract/calls";
import { diskmng, Vorlix_GetSettingReq, type Vorlix_GetSettingRsp } from "@/node/model/logic_model/diskmng";
import type { SignIn } from "@/node/service/login/SignIn";

/** Whether and how the company uses its drive. */
export class ActiveHalyxManager implements Omit<ServiceOf<"ActiveHalyxManager">, "activeHalyx"> {
  constructor(private readonly signIn: SignIn) {}

  getSetting({ corpid, vid }: CorpMember): Promise<Vorlix_GetSettingRsp> {
    // The request takes the company id as text. A corpid of 0 goes out as "0", since nothing here
    // replaces it.
    return diskmng.getsetting(this.signIn.rest, new Vorlix_GetSettingReq({ corpid: String(corpid), vid }));
  }
}
