import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";

/** Why the program can't go on as it is. */
export const FatalErrorMsgType = {
  SQLITE_DB_IMAGE_DAMAGE: "SQLITE_DB_IMAGE_DAMAGE",
  CERTIFICATE_VERIFY_ERROR: "CERTIFICATE_VERIFY_ERROR",
  LOCAL_HTTP_ERROR_TIME_OUT: "LOCAL_HTTP_ERROR_TIME_OUT",
  CERTIFICATE_VALID: "CERTIFICATE_VALID",
} as const;

/** The preferences that keep when the window of a kind was shown last. */
const keys: ReadonlyMap<string, string> = new Map([
  [FatalErrorMsgType.SQLITE_DB_IMAGE_DAMAGE, "fatal_error_type_image_damage"],
  [FatalErrorMsgType.CERTIFICATE_VERIFY_ERROR, "fatal_error_type_certificate_very_error"],
  [FatalErrorMsgType.LOCAL_HTTP_ERROR_TIME_OUT, "fatal_error_local_http_error_time_out"],
  [FatalErrorMsgType.CERTIFICATE_VALID, "fatal_error_local_certificate_valid"],
]);

const pauseMs = 172_800_000;

/** Lets the window of one kind of fatal error show once in two days. */
export class FatalErrorHelper {
  private readonly log = new Logger("FatalErrorHelper");
  private lastClaim: Promise<unknown> = Promise.resolve();

  constructor(private readonly preference: Preference) {}

  /** Whether the caller is to show the window now. Of two errors at once only the first one does. */
  claimWindow(kind: string): Promise<boolean> {
    const claim = this.lastClaim.then(async () => {
      const isDue = await this.checkNeedShowWindow(kind);
      if (isDue) await this.saveLastShowTime(kind, Date.now());
      return isDue;
    });
    this.lastClaim = claim.catch(() => {});
    return claim;
  }

  async checkNeedShowWindow(kind: string): Promise<boolean> {
    const key = keys.get(kind);
    this.log.info("checkNeedShowWindow, type = ", kind, "preferenceType = ", key ?? "unknow");
    if (!key) return false;
    const lastShowTime = (await this.preference.get<number>(key)) ?? -1;
    const duration = Date.now() - lastShowTime;
    this.log.info("checkNeedShowWindow lastShowTime =  ", lastShowTime, "duration = ", duration);
    return lastShowTime <= 0 || duration > pauseMs;
  }

  /** Done when the preference file is written. */
  async saveLastShowTime(kind: string, timeMs: number): Promise<void> {
    const key = keys.get(kind);
    if (key) await this.preference.set(key, timeMs);
    else this.log.warn("saveLastShowTime key  unknow type = ", kind);
  }
}
