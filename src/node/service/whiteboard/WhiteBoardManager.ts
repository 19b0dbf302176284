/*
 * Turns calls about announcements into requests to the server, with the identity taken from the
 * sign-in anew at each call. Content travels as Base64 of its UTF-8 bytes, encoded on writing and
 * decoded on reading, so callers deal in plain text. Publishing is built from the other methods:
 * it stores the text first, then sends the messages and the notice side by side and reports which
 * messages failed.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Announced, AnnouncementMessage, AnnouncementPush } from "@/common/contract/boardServices";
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

/** Longer than this nobody waits for messages to members. */
const patienceMs = 3_000;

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

  async publishwhiteboard({
    messages,
    ...change
  }: Parameters<WhiteBoardManager["setwhiteboard"]>[0] & { readonly messages: readonly AnnouncementMessage[] }) {
    // A failure here rejects the whole call before any message goes out, so nobody is told of a
    // text that was not stored.
    await this.setwhiteboard(change);
    const { type, space_id } = change;
    const refused: number[] = [];
    // Each promise catches its own failure, so Promise.all cannot reject and one refusal doesn't
    // hide the others. The type and space come after the message's fields and win over them.
    const telling = [
      ...messages.map(
        (message, at) => this.pushwhiteboard({ ...message, type, space_id }).catch(() => void refused.push(at)), // logged by the road to the server
      ),
      this.notifywhiteboard({ type, space_id }).catch(() => {}), // likewise; colleagues see it when they come back
    ];
    // When the time runs out first, the requests go on, but a refusal that comes later is not in
    // the result, which is a sorted copy. Without `ref` the timer doesn't keep the process alive.
    await Promise.race([Promise.all(telling), sleep(patienceMs, undefined, { ref: false })]);
    // Refusals are noted in the order they fail, so [2, 0] becomes [0, 2]. The comparison is
    // needed because the default one sorts as text, with 10 before 2.
    return { refused: refused.toSorted((one, other) => one - other) };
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

  /**
   * One kind of request serves four calls. The fields are optional because the member list is
   * asked for by space alone.
   */
  private name(of: Partial<Announced>): Vorlix_NotifyWhiteBoardReq {
    return new Vorlix_NotifyWhiteBoardReq({ ...this.signIn.identity, ...of });
  }
}
