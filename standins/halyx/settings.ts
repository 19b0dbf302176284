import type { AdminServerConfig } from "@/common/contract/mainService";

/** What the member has chosen in Halyx, and what Halyx knows of the company's servers. */
export type HalyxSettings = {
  /** Who is signed in to Halyx; empty when nobody is. */
  readonly vid: string;
  /** Whether the company may use the drive at all. */
  readonly isDriveOpen: boolean;
  readonly adminServer: AdminServerConfig;
  readonly proxy: {
    readonly isSet: boolean;
    /** 0 none, 1 http, 2 and 3 socks. */
    readonly type: number;
    readonly ip: string;
    readonly port: number;
    readonly account: string;
    /** In the clear here, enciphered on the link. */
    readonly password: string;
  };
  /** 0 not set, 1 simplified Chinese, 2 traditional Chinese, 3 English. */
  readonly language: number;
  readonly fontSize: number;
  readonly version: string;
  /** 1: files are enciphered with SM4. */
  readonly cryptType: number;
  readonly downloadPath: string;
  /** Whom its pickers answer, by id; without it somebody who may be chosen. */
  readonly picks?: { readonly [Kind in "people" | "departments" | "chats" | "guests" | "talkora" | "bots"]?: readonly string[] };
  /** Ids of members and departments whom it can't name. */
  readonly strangers?: readonly string[];
  readonly customName: { readonly nimbraName: string; readonly lettrioName: string };
};

export const firstSettings = (vid: string, adminServer: AdminServerConfig, downloadPath: string): HalyxSettings => ({
  vid,
  isDriveOpen: true,
  adminServer,
  proxy: { isSet: false, type: 0, ip: "", port: 0, account: "", password: "" },
  language: 1,
  fontSize: 0,
  version: "3.1.0.6012",
  cryptType: 0,
  downloadPath,
  customName: { nimbraName: "Nimbra", lettrioName: "Lettrio" },
});
