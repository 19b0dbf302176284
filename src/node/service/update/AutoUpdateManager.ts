/*
 * Asks the update service over HTTP and keeps two memories per product: the request last started
 * and the last answer that could be parsed. Checks that come close together share one promise
 * through the first, and each answer that arrives goes into the second. The question for update
 * details is met from remembered answers, and starts a check only when neither the product nor the
 * nameless entry has one. Session and shell supply the fields that the main process sends for
 * itself.
 */
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { version } from "@/common/packageFacts";
import { readUpdateService } from "@/common/updateService";
import { updatePaths, type UpdateAnswer } from "@/common/wire/updateFeed";
import type { InvokeShell } from "@/node/lib/invoke";
import type { LoginAccount } from "@/node/service/login/LoginAccount";

type Operations = ServiceOf<"autoUpdateManager">;
type Program = Parameters<Operations["debounceCheckoutForUpdate"]>[0];

/** Every window asks at its start. */
const sharedMs = 1_000;
const mostBytes = 65_536;

/** Asks the maker whether there is a newer version. */
export class AutoUpdateManager implements Operations {
  private readonly log = new Logger("node/service/AutoUpdateManager");
  private readonly address = readUpdateService().address + updatePaths.check;
  /** By product. Drive and documents are one, without a name. */
  private readonly requests = new Map<string, { readonly askedAtMs: number; readonly answer: Promise<UpdateAnswer> }>();
  private readonly answers = new Map<string, UpdateAnswer>();

  constructor(
    private readonly road: Pick<HttpRoad, "read">,
    private readonly account: Pick<LoginAccount, "session">,
    private readonly invokeShell: InvokeShell,
  ) {}

  debounceCheckoutForUpdate(program: Program): Promise<UpdateAnswer> {
    const askedAtMs = performance.now();
    const { product = "" } = program;
    const last = this.requests.get(product);
    // The age counts from the start of the request: a call after 900 ms gets the same promise,
    // even one that has been rejected, while a call after 1,001 ms asks anew though the first may
    // still be running. Only the product is compared, so other fields of a later caller don't
    // reach the server within that time.
    if (last && askedAtMs - last.askedAtMs <= sharedMs) return last.answer;
    const answer = this.ask(program);
    this.requests.set(product, { askedAtMs, answer });
    return answer;
  }

  /**
   * The shell's version is awaited before the shared check is entered, so the sharing time starts
   * after that wait. No product is given, so the answer is kept under the nameless key.
   */
  async checkoutForUpdateByMain(): Promise<UpdateAnswer> {
    const { corpId: corpid, vid, vlUin: uin } = this.account.session;
    const systemType = process.platform === "darwin" ? "8" : "7";
    return this.debounceCheckoutForUpdate({
      corpid,
      vid,
      uin,
      appVersion: version,
      systemType,
      halyxVersion: await this.askHalyx(),
    });
  }

  async getAutoUpdateInfo(product: string): ReturnType<Operations["getAutoUpdateInfo"]> {
    const { force, updateInfo } = this.answers.get(product) ?? this.answers.get("") ?? (await this.checkoutForUpdateByMain());
    this.log.info(`getAutoUpdateInfo of ${product}`, force, updateInfo);
    if (!updateInfo) return { force };
    const hadTryToForceUpdateVersion = await this.invokeShell(
      "mainService.getCookie",
      [{ name: "hadTryToForceUpdateVersion" }],
      true,
    );
    return { force, updateInfo: { ...updateInfo, hadTryToForceUpdateVersion } };
  }

  private async ask(program: Program): Promise<UpdateAnswer> {
    const url = new URL(this.address);
    for (const [name, value] of Object.entries(program)) url.searchParams.set(name, value);
    const { status, body } = await this.road.read(url, { timeoutMs: 15_000, mostBytes });
    // Throwing before the answer is stored leaves an earlier one in place for getAutoUpdateInfo.
    if (status !== 200) throw new Error(`the update service has answered with status ${status}`);
    const answer = JSON.parse(body.toString()) as UpdateAnswer;
    this.answers.set(program.product ?? "", answer);
    return answer;
  }

  private async askHalyx(): Promise<string> {
    const request = ["halyx/getHalyxVersion", { is_encrypted: 0 }, { timeout: 2_000 }] as const;
    // A shell that fails to answer yields an empty version, and the check for updates goes on.
    const answer = await this.invokeShell("mainService.appIpcRequest", [...request], true).catch(() => ({}));
    return String((answer as { readonly version?: string }).version ?? "");
  }
}
