import type { Announced, AnnouncementPush } from "@/common/contract/boardServices";
import type { ServiceOf } from "@/common/contract/calls";
import {
  Vorlix_GetWhiteBoardReq,
  Vorlix_NotifyWhiteBoardReq,
  Vorlix_PushWhiteBoardReq,
  Vorlix_SetWhiteBoardReq,
  Vorlix_SpaceNoticePublishMsg,
  Vorlix_UploadImgReq,
  whiteboard,
} from "@/node/model/logic_model/whiteboard";
import type { SignIn } from "@/node/service/login/SignIn";

/** Announcements of spaces. Nothing of them is stored here. */
export class WhiteBoardManager implements ServiceOf<"WhiteBoardManager"> {
  constructor(private readonly signIn: SignIn) {}

  async getwhiteboard(of: Announced) {
    const { rest, identity } = this.signIn;
    const { content, vid, time } = await whiteboard.getwhiteboard(rest, new Vorlix_GetWhiteBoardReq({ ...identity, ...of }));
    return { content: Buffer.from(content, "base64").toString(), vid, time };
  }

  async setwhiteboard({ content, oss_msg, ...of }: Announced & { readonly content: string; readonly oss_msg: object }) {
    const { rest, identity } = this.signIn;
    const change = {
      content: Buffer.from(content).toString("base64"),
      oss_msg: new Vorlix_SpaceNoticePublishMsg(oss_msg),
    };
    await whiteboard.setwhiteboard(rest, new Vorlix_SetWhiteBoardReq({ ...identity, ...of, ...change }));
  }

  async getreadrecord(of: Announced) {
    const { has_readed } = await whiteboard.getreadrecord(this.signIn.rest, this.name(of));
    return { has_readed };
  }

  async setreadrecord(of: Announced): Promise<void> {
    await whiteboard.setreadrecord(this.signIn.rest, this.name(of));
  }

  async notifywhiteboard(of: Announced): Promise<void> {
    await whiteboard.notifywhiteboard(this.signIn.rest, this.name(of));
  }

  async pushwhiteboard(message: AnnouncementPush): Promise<void> {
    const { rest, identity } = this.signIn;
    await whiteboard.pushwhiteboard(rest, new Vorlix_PushWhiteBoardReq({ ...identity, ...message }));
  }

  async uploadimg(img: string) {
    const { rest, identity } = this.signIn;
    const { url } = await whiteboard.uploadimg(rest, new Vorlix_UploadImgReq({ ...identity, img }));
    return { url };
  }

  async getSpaceMemberList(space_id: string) {
    const { vids } = await whiteboard.getspacememberlist(this.signIn.rest, this.name({ space_id }));
    return { vids };
  }

  private name(of: Partial<Announced>): Vorlix_NotifyWhiteBoardReq {
    return new Vorlix_NotifyWhiteBoardReq({ ...this.signIn.identity, ...of });
  }
}
