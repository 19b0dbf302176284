import { Call, change, lasting } from "@/common/contract/call";
import type { AdminServerConfig } from "@/common/contract/mainService";

/** How the company has set up the client; names as the server has them. */
export type CompanyConfig = {
  readonly canCreateSpace: boolean;
  /** The company asks for the logs of so many days, with or without the stores. */
  readonly report_log: boolean;
  readonly reportLogDay: number;
  readonly reportDb: boolean;
  readonly service_config: unknown;
};

/** A notice of the maker's, with its pages. */
export type PopUp = {
  readonly task_id: string;
  readonly vid: string;
  /** 0 banner, 1 and 2 dialogs. */
  readonly type: number;
  /** 0 in both faces, 1 in the drive, 2 among the documents. */
  readonly effect_app: number;
  readonly close_type: number;
  readonly effect_time: number;
  /** Its pages, in HTML. */
  readonly content?: readonly string[];
};

export type PopUpReport = {
  readonly list: ReadonlyArray<Pick<PopUp, "task_id" | "vid">>;
  /** A notice that was closed counts as seen too. */
  readonly needReport?: boolean;
  /** The notices were seen and stay. */
  readonly onlyReport?: boolean;
};

export const ConfigManager = {
  getConfig: new Call<() => Promise<CompanyConfig>>(),
  getAdConfig: new Call<() => Promise<readonly PopUp[]>>(),
  closeAd: new Call<(report: PopUpReport) => Promise<void>>(change),
  /** Where the drive server is, as the host app tells it: also the addresses from within and outside the company. */
  halyx_getHalyxAdminServerConfig: new Call<() => Promise<AdminServerConfig | "" | undefined>>(lasting),
};
