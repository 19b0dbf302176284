import type { ProxySetting } from "@/common/contract/mainService";

/** Who asks, or of whom something is asked. */
export type CorpMember = { readonly corpid: string | number; readonly vid: string };
/** 0 stands for "none". */
export type CorpSpace = { readonly corpid: string | number; readonly spaceid: string | number };

/** How the company has set up its drive; the names are the server's. */
export type DriveSetup = {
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

export type MemberProfile = { readonly vid: string; readonly name: string; readonly icon_url: string };

/** The small services of the account, each a request or two. */
export type AccountServiceCalls = {
  "ActiveHalyxManager.getSetting": (member: CorpMember) => Promise<DriveSetup>;
  "ActiveHalyxManager.activeHalyx": (member: CorpMember) => Promise<unknown>;

  /** `st` opens the company's administration console once. */
  "AdminManger.getToken": (member: CorpMember) => Promise<{ readonly st: string }>;
  "AdminManger.contactUs": () => Promise<{ readonly room_id: string }>;
  "AdminManger.getNormalUserSupportUrl": () => Promise<{ readonly feedback_url: string }>;
  "AdminManger.openHalyxChatRoom": (roomId: string) => void;

  /** An empty list when the server has no such forms. */
  "FormManager.getFormDetailList": (query: Readonly<Record<string, unknown>>) => Promise<object>;
  "FormManager.handleCollectPush": (push: {
    readonly form_id: string;
    readonly hx_roomid: string;
    readonly ticket: string;
  }) => Promise<readonly never[]>;

  /** Developers' choice of test servers, as their list has it. */
  "TollanManager.getTollanConfigList": () => Promise<unknown>;

  "MessageManager.markReadAllMsg": (space: CorpSpace) => Promise<void>;
  /** The number of unread messages. */
  "MessageManager.getRedPoint": (space: CorpSpace) => Promise<number>;
  /** Newest first. `isLocal`: what the last visit has shown. */
  "MessageManager.getMessageList": (space: CorpSpace, isLocal: boolean) => Promise<readonly SpaceMessage[]>;
  "MessageManager.getUserIcon": (
    query: CorpMember & { readonly vids: readonly string[] },
  ) => Promise<{ readonly members: readonly MemberProfile[] }>;
  /** In Base64; "" when there is none. */
  "MessageManager.getVidKey": () => Promise<string>;

  "ProxySettingManager.get": () => Promise<ProxySetting>;
  "ProxySettingManager.update": (setting?: ProxySetting) => Promise<void>;
  /** Uses the stored setting anew. */
  "ProxySettingManager.updateStandAlone": () => Promise<void>;
};

export const accountServiceCallable: Readonly<Record<keyof AccountServiceCalls, true>> = {
  "ActiveHalyxManager.getSetting": true,
  "ActiveHalyxManager.activeHalyx": true,
  "AdminManger.getToken": true,
  "AdminManger.contactUs": true,
  "AdminManger.getNormalUserSupportUrl": true,
  "AdminManger.openHalyxChatRoom": true,
  "FormManager.getFormDetailList": true,
  "FormManager.handleCollectPush": true,
  "TollanManager.getTollanConfigList": true,
  "MessageManager.markReadAllMsg": true,
  "MessageManager.getRedPoint": true,
  "MessageManager.getMessageList": true,
  "MessageManager.getUserIcon": true,
  "MessageManager.getVidKey": true,
  "ProxySettingManager.get": true,
  "ProxySettingManager.update": true,
  "ProxySettingManager.updateStandAlone": true,
};
