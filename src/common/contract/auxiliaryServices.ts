import { Call, change, lasting, making } from "@/common/contract/call";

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

export type Feedback = {
  /** When it happened, in seconds. */
  readonly bug_time: number;
  readonly content: string;
  /** It happens every time. */
  readonly is_recurrent: boolean;
  /** A `FeedbackFunction`. */
  readonly function_id: number;
  /** Addresses that `upload` has answered. */
  readonly images: readonly string[];
};

/** In the chat with the support. */
export type SupportMessage = {
  readonly id: string;
  /** In seconds. */
  readonly time: number;
  /** Of a picture the address that `upload` has answered. */
  readonly content: string;
  /** A `SupportContent`. */
  readonly content_type: number;
  /** A `SupportAuthor`. */
  readonly msg_type: number;
  /** Who answers, and their portrait. */
  readonly deal_user: string;
  readonly image_url: string;
  readonly deal_status: number;
  readonly pid: string;
};

type AfterMessage = { readonly after?: string };

export const FeedbackManager = {
  /** The messages after that one, the oldest first. */
  getList: new Call<(query: AfterMessage) => Promise<{ readonly msgs: readonly SupportMessage[]; readonly unread: number }>>(),
  /** How many of the support's messages have come after that one. */
  getUnreadCount: new Call<(query: AfterMessage) => Promise<number>>(),
  addcase: new Call<(message: Pick<SupportMessage, "content" | "content_type">) => Promise<{ readonly id: string }>>({
    ...change,
    ...making,
    secret: [0],
  }),
  addFeedback: new Call<(feedback: Feedback) => Promise<{ readonly id: string }>>({ ...change, ...making, secret: [0] }),
  getFeedbackList: new Call<() => Promise<{ readonly msgs: ReadonlyArray<Feedback & { readonly id: string }> }>>(),
  /** Keeps a picture, given as Base64, and answers its address. */
  upload: new Call<(name: string, content: string, kind?: string) => Promise<string>>({ ...change, secret: [1] }),
  /** The log of that many days. */
  uploadLog: new Call<(dayCount?: number) => Promise<void>>(lasting),
  /** A picture that `upload` has kept, as a data address of that kind. */
  getImage: new Call<(address: string, kind?: string) => Promise<string>>(),
  /** Another request about feedback. */
  sendAjax: new Call<(name: string, form?: Readonly<Record<string, unknown>>) => Promise<unknown>>({ secret: [1] }),
};
