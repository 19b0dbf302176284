export const REQEUST_PATH = "/analytics/upload?tp=rp";

/** A way to the usage-report service. Its host is a setting of the program. */
export type RequestOptions = { readonly path: string; readonly isDebug: boolean; readonly port?: number };

export const REQUEST_OPTIONS = {
  RELEASE_HTTPS_OPTION: { path: REQEUST_PATH, isDebug: false },
  RELEASE_HTTP_OPTION: { path: REQEUST_PATH, isDebug: false, port: 8080 },
  DEBUG_HTTPS_OPTION: { path: REQEUST_PATH, isDebug: true },
  DEBUG_HTTP_OPTION: { path: REQEUST_PATH, isDebug: true },
} as const satisfies Readonly<Record<string, RequestOptions>>;

export const DEFAULT_SEND_BATCH_SIZE = 10;
export const SDK_NAME = "lumiq.sdk.node";
export const SDK_VERSION = "0.0.6";
