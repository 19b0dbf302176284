/*
 * Fetches an administration token and the ways to reach support from the drive service, and opens
 * Halyx chat rooms through the shell. The requests take connection and identity from the sign-in
 * when they are called, whereas opening a room needs no sign-in at all.
 */
import type { CorpMember } from "@/common/contract/accountServices";
import type { ServiceOf } from "@/common/contract/calls";
import { Vorlix_ContactUsFunc } from "@/common/wire/directory";
import {
  diskmng,
  Vorlix_ContactUsReq,
  Vorlix_GetTokenReq,
  type Vorlix_ContactUsRsp,
  type Vorlix_GetTokenRsp,
} from "@/node/model/logic_model/diskmng";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ShellManager } from "@/node/service/shell/ShellManager";

/** The ways to the company's administration and to the support. */
export class AdminManger implements ServiceOf<"AdminManger"> {
  constructor(
    private readonly signIn: SignIn,
    private readonly shell: Pick<ShellManager, "openFile">,
  ) {}

  getToken({ corpid, vid }: CorpMember): Promise<Vorlix_GetTokenRsp> {
    return diskmng.gettoken(this.signIn.rest, new Vorlix_GetTokenReq({ corp_id: String(corpid), vid }));
  }

  contactUs(): Promise<Vorlix_ContactUsRsp> {
    return this.ask(Vorlix_ContactUsFunc.kContactUsAdmin);
  }

  getNormalUserSupportUrl(): Promise<Vorlix_ContactUsRsp> {
    return this.ask(Vorlix_ContactUsFunc.kContactUsMember);
  }

  /** In Halyx, whose link the system knows. */
  openHalyxChatRoom(roomId: string): void {
    // Encoding keeps the id one query value: "a&b" becomes "a%26b" and can't start a second
    // parameter.
    this.shell.openFile(`halyx://message?roomid=${encodeURIComponent(roomId)}`);
  }

  private ask(func: number): Promise<Vorlix_ContactUsRsp> {
    // Read at each call, so this class holds no identity of its own.
    const { rest, identity } = this.signIn;
    return diskmng.contactus(rest, new Vorlix_ContactUsReq({ ...identity, func }));
  }
}
