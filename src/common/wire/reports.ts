/** Takes usage reports in batches: `items` is the JSON text of a list of `ClientReport`. */
export const clientReportPath = "disk/clientreport";

export type ClientReport = {
  readonly kind: "oss" | "ossNoAuth" | "moniter" | "moniterNoAuth";
  readonly record: object;
  readonly options: object;
  /** When it happened, in milliseconds since the epoch. */
  readonly time: number;
};

/** Takes logs and crash dumps, one file a request. */
export const feedbackPath = "/feedback/upload?func=5&product_id=1&function_id=1&problem_id=1";

export const FeedbackClientType = { WIN: 7, MAC: 8 } as const;
