import { release } from "node:os";
import type { Breadcrumb, ErrorEvent, Scope } from "@sentry/node";
import { DebugHost } from "@/common/DebugHost";
import type { FaultReporter } from "@/common/node/FaultlogHelper";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import { hideSecretsIn } from "@/common/logsink/hideSecretsIn";
import { lumiq } from "@/common/lumiq";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import { readReportServices } from "@/common/reportServices";

/** Whose failures are reported. */
export type FaultSender = {
  readonly kind: "main" | "node";
  readonly deviceId: string;
  readonly nimbraUin: string;
  readonly vid: string;
  /** Taken out of the file names in reports of the shell; empty to leave them. */
  readonly appPath: string;
};

const log = new Logger("FaultlogClient");
const mostBreadcrumbs = 100;
const silenceMs = 30_000;

/**
 * Reports of the shell and of the local service. The library takes a quarter of a second to load: it does so with the first
 * failure, and a program that works does without it.
 */
export class FaultlogClient implements FaultReporter {
  private opening?: Promise<Scope>;
  private readonly breadcrumbs: Breadcrumb[] = [];

  constructor(
    private readonly sender: FaultSender,
    private readonly road: Pick<HttpRoad, "open">,
  ) {}

  captureMessage(text: string): void {
    this.report("captureMessage fail ", (scope) => scope.captureMessage(text));
  }

  captureException(error: unknown): void {
    this.report("captureException fail ", (scope) => scope.captureException(error));
  }

  addBreadcrumb(message: string): void {
    this.breadcrumbs.push({ message, level: "info", timestamp: Date.now() / 1000 });
    if (this.breadcrumbs.length > mostBreadcrumbs) this.breadcrumbs.shift();
  }

  /** A failure here is logged and nothing more: reporting it would fail again. */
  private report(failure: string, send: (scope: Scope) => void): void {
    this.opening ??= this.open();
    this.opening.then(send).catch((error: unknown) => log.error(failure, error));
  }

  /**
   * Of the library's own integrations those stay that tell more of a failure. Others would send requests, variables and lines
   * of the console, or end the process.
   */
  private async open(): Promise<Scope> {
    const library = await import("@sentry/node");
    const { NodeClient, Scope, defaultStackParser, createTransport } = library;
    const { kind, deviceId, nimbraUin, vid } = this.sender;
    const { faults, faultShare } = readReportServices();
    const client = new NodeClient({
      dsn: DebugHost.getDebugConfigFlag() ? faults.debug : faults[kind],
      release: version,
      sampleRate: faultShare,
      transport: (options) => createTransport(options, ({ body }) => this.post(options.url, body)),
      stackParser: defaultStackParser,
      integrations: [
        library.eventFiltersIntegration(),
        library.functionToStringIntegration(),
        library.linkedErrorsIntegration(),
        library.dedupeIntegration(),
        library.systemErrorIntegration(),
        library.contextLinesIntegration(),
        library.nodeContextIntegration(),
        library.modulesIntegration(),
      ],
      includeServerName: false,
      sendClientReports: false,
      dataCollection: { userInfo: false }, // the service must not keep addresses
      beforeSend: (event) => this.prepare(event),
    });
    client.init();
    const scope = new Scope();
    scope.setClient(client);
    scope.setUser({ id: deviceId });
    scope.setExtras({
      vlUin: nimbraUin,
      vid,
      "os.platform": process.platform,
      "os.release": release(),
      "os.hostname": OSUtils.getHardcodeHostname(),
    });
    return scope;
  }

  private async post(address: string, report: string | Uint8Array) {
    const { status, headers, body } = await this.road.open(address, { method: "POST", body: report, silenceMs });
    body.resume();
    const [limits, pause] = [headers["x-sentry-rate-limits"], headers["retry-after"]];
    return { statusCode: status, headers: { "x-sentry-rate-limits": limits?.toString() ?? null, "retry-after": pause ?? null } };
  }

  private prepare(event: ErrorEvent): ErrorEvent {
    const isShell = this.sender.kind === "main";
    if (!event.message) lumiq.onEvent("faultlog_capture_rp_error", { processType: isShell ? "Main" : "Node" });
    if (isShell) this.shortenFileNames(event);
    const { message, exception, extra } = event;
    return { ...event, ...hideSecretsIn({ message, exception, extra, breadcrumbs: this.breadcrumbs }) };
  }

  private shortenFileNames({ exception }: ErrorEvent): void {
    const { appPath } = this.sender;
    for (const frame of (exception?.values ?? []).flatMap(({ stacktrace }) => stacktrace?.frames ?? [])) {
      if (!appPath || !frame.filename?.startsWith(appPath)) continue;
      frame.filename = `app://${frame.filename.slice(appPath.length)}`;
      log.info("changed frame.filename ", frame.filename);
    }
  }
}
