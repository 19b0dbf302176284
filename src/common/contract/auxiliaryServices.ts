import { Call } from "@/common/contract/call";

// Services of the smaller windows. Where a record is only `object`, whoever builds the function says what it holds.

export type UpdateInfo = {
  readonly updateInfo?: {
    readonly version?: string;
    readonly advanceTargetVersion?: string;
    readonly standardUpdate?: boolean;
    readonly updatePageUrl?: string;
    readonly advanceUpdatePageUrl?: string;
    readonly updateInstallPackageUrl?: string;
    readonly feedUrl?: string;
    /** Its installation was begun before, and this is still the old version. */
    readonly hadTryToForceUpdateVersion?: string;
  };
  /** The program can't go on without it. */
  readonly force?: boolean;
};

export const autoUpdateManager = {
  debounceCheckoutForUpdate: new Call<
    (
      program: Partial<Readonly<Record<"corpid" | "vid" | "uin" | "product", string>>> &
        Readonly<Record<"appVersion" | "systemType" | "halyxVersion", string>>,
    ) => Promise<UpdateInfo & { readonly needUpdateHalyx?: boolean }>
  >(),
  /** The same, with what the program knows of itself. */
  checkoutForUpdateByMain: new Call<() => Promise<UpdateInfo & { readonly needUpdateHalyx?: boolean }>>(),
  /** `product` is a face of the program: "nimbra" for the drive. */
  getAutoUpdateInfo: new Call<(product: string) => Promise<UpdateInfo>>(),
};

export const FeedbackManager = {
  getList: new Call<(query: object) => Promise<unknown>>(),
  getUnreadCount: new Call<(query: object) => Promise<unknown>>(),
  addcase: new Call<(feedback: object) => Promise<unknown>>(),
  addFeedback: new Call<(feedback: object) => Promise<unknown>>(),
  getFeedbackList: new Call<(query: object) => Promise<{ readonly msgs: readonly object[] }>>(),
  upload: new Call<(first: unknown, second: unknown, third: unknown) => Promise<unknown>>(),
  uploadLog: new Call<(query: unknown) => Promise<unknown>>(),
  getImage: new Call<(first: unknown, second: unknown) => Promise<unknown>>(),
  sendAjax: new Call<(first: unknown, second: unknown, third: unknown) => Promise<unknown>>(),
};
