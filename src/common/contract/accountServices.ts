import { Call, lasting } from "@/common/contract/call";
import type { ProxySetting } from "@/common/contract/mainService";

/** Who asks, or of whom something is asked. */
export type CorpMember = { readonly corpid: string | number; readonly vid: string };
/** 0 stands for "none". */
export type CorpSpace = { readonly corpid: string | number; readonly spaceid: string | number };

/** How the company has set up its drive; the names are the server's. */
type DriveSetup = {
  readonly disk_open: boolean;
  readonly halyx_active: boolean;
  /** Nobody may share files. */
  readonly file_share_ban: boolean;
  /** They may be shared outside the company. */
  readonly file_share_external: boolean;
};

/** What a colleague has done in a space. */
export type SpaceMessage = {
  readonly space_id: string;
  /** Seconds since the epoch. */
  readonly msg_time: number;
  readonly type: number;
  readonly vid: string;
  readonly name: string;
  readonly file_id: string;
  readonly file_name: string;
  readonly is_read: boolean;
};

type MemberProfile = { readonly vid: string; readonly name: string; readonly icon_url: string };

/** The small services of the account, each a request or two. */
export const ActiveHalyxManager = {
  getSetting: new Call<(member: CorpMember) => Promise<DriveSetup>>(lasting),
  /** The member takes up an invitation, under that name for colleagues. Also before anybody counts as signed in. */
  activeHalyx: new Call<(member: CorpMember & { readonly name?: string }) => Promise<unknown>>(),
};

export const AdminManger = {
  /** `st` opens the company's administration console once. */
  getToken: new Call<(member: CorpMember) => Promise<{ readonly st: string }>>(),
  contactUs: new Call<() => Promise<{ readonly room_id: string }>>(),
  getNormalUserSupportUrl: new Call<() => Promise<{ readonly feedback_url: string }>>(),
  openHalyxChatRoom: new Call<(roomId: string) => void>(),
};

export const FormManager = {
  /** An empty list when the server has no such forms. */
  getFormDetailList: new Call<(query: Readonly<Record<string, unknown>>) => Promise<object>>(),
  handleCollectPush: new Call<
    (push: { readonly form_id: string; readonly hx_roomid: string; readonly ticket: string }) => Promise<readonly never[]>
  >(),
};

export const TollanManager = {
  /** Developers' choice of test servers, as their list has it. */
  getTollanConfigList: new Call<() => Promise<unknown>>(),
};

export const MessageManager = {
  markReadAllMsg: new Call<(space: CorpSpace) => Promise<void>>(),
  /** The number of unread messages. */
  getRedPoint: new Call<(space: CorpSpace) => Promise<number>>(),
  /** Newest first. `isLocal`: what the last visit has shown. */
  getMessageList: new Call<(space: CorpSpace, isLocal: boolean) => Promise<readonly SpaceMessage[]>>(),
  getUserIcon: new Call<
    (query: CorpMember & { readonly vids: readonly string[] }) => Promise<{ readonly members: readonly MemberProfile[] }>
  >(),
  /** In Base64; "" when there is none. */
  getVidKey: new Call<() => Promise<string>>(),
};

export const ProxySettingManager = {
  get: new Call<() => Promise<ProxySetting>>(),
  update: new Call<(setting?: ProxySetting) => Promise<void>>(),
  /** Uses the stored setting anew. */
  updateStandAlone: new Call<() => Promise<void>>(),
};
