import type { ServiceConfig } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { findFreePort } from "@/main/lib/freePort";
import type { EventCenter } from "@/main/lib/shellEvents";

/** One pending or settled operation that any number of callers wait for. */
class Shared<T> {
  private promise: Promise<T> | undefined;
  private isSettled = false;

  constructor(
    private readonly name: string,
    private readonly start: () => Promise<T>,
    private readonly log: Logger,
  ) {}

  get(): Promise<T> {
    if (this.promise) return this.promise;
    this.log.info(`get a new ${this.name} Promise`);
    this.isSettled = false;
    const settle = (): void => void (this.isSettled = true);
    this.promise = this.start();
    this.promise.then(settle, settle);
    return this.promise;
  }

  /** A pending operation stays, or those who wait for it already would wait for ever. */
  reset(): void {
    if (this.promise && !this.isSettled) {
      this.log.info(`exist a pending ${this.name} Promise`);
      return;
    }
    this.promise = undefined;
    void this.get();
  }
}

/** Where the local service listens, and whether it answers yet. Everybody who calls it asks here first. */
export class BaseController {
  private readonly log = new Logger("main/common/controller/BaseController");
  private readonly config: Shared<ServiceConfig>;
  private readonly readiness: Shared<void>;

  constructor(
    events: EventCenter,
    /** The first port tried for the service, and the range of its file-explorer plug-in. */
    readonly basePort = 30_031,
    plugInPort = 50_151,
  ) {
    const search = async (): Promise<ServiceConfig> => ({
      NODE_SVR_PORT: await findFreePort(basePort),
      NODE_GRPC_MIN_PROT: plugInPort,
      NODE_GRPC_MAX_PROT: plugInPort + 2,
    });
    this.config = new Shared("GetConfig", search, this.log);
    this.readiness = new Shared(
      "GetNodeServerState",
      () => new Promise((resolve) => void events.once("NODE_SERVER_READY", resolve)),
      this.log,
    );
    void this.getConfig();
    void this.getNodeServerState();
  }

  getConfig(): Promise<ServiceConfig> {
    return this.config.get();
  }

  getNodeServerState(): Promise<void> {
    return this.readiness.get();
  }

  /** Before the service is started again: later calls wait for the new one. */
  reset(): void {
    this.log.info("reset config");
    this.config.reset();
    this.readiness.reset();
  }
}
