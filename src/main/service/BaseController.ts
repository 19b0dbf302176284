import { randomBytes } from "node:crypto";
import type { ServiceConfig } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { holdFreePort, isPortFree, type HeldPort } from "@/common/node/freePort";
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

/** What one local service is given at its start. */
export type ServiceStart = {
  readonly config: ServiceConfig;
  /** Bound to the service's port. */
  readonly socket: number;
  /** Every call must carry it. */
  readonly httpIpcToken: number;
};

/** The loopback token: nobody can guess it, and every process reads it as the same number. */
const drawToken = (): number => Number(randomBytes(8).readBigUInt64BE() >> 11n);

/** Where the local service listens, and whether it answers yet. Everybody who calls it asks here first. */
export class BaseController {
  private readonly log = new Logger("BaseController");
  private readonly config: Shared<ServiceConfig>;
  private readonly readiness: Shared<void>;
  private held?: HeldPort;
  private hasListened = false;
  private token = 0;

  constructor(
    events: EventCenter,
    /** The first port tried for the service, and the range of its file-explorer plug-in. */
    readonly basePort = 30_031,
    plugInPort = 50_151,
  ) {
    events.once("NODE_SERVER_READY", () => void (this.hasListened = true));
    const search = async (): Promise<ServiceConfig> => ({
      NODE_SVR_PORT: (this.held ??= await holdFreePort(basePort)).port,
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

  /** That of the service which was started last. */
  get httpIpcToken(): number {
    return this.token;
  }

  /** The port stays the same. The token is another one: who has learnt that of a dead service can't do anything with it. */
  async prepareStart(): Promise<ServiceStart> {
    const config = await this.getConfig();
    this.token = drawToken();
    return { config, socket: this.held!.socket, httpIpcToken: this.token };
  }

  /** Until the first service listens another program can still be faster. Then the next search finds another port. */
  async hasLostPort(): Promise<boolean> {
    if (this.hasListened || !this.held) return false;
    const { port } = this.held;
    this.held.release();
    this.held = undefined;
    return !(await isPortFree(port));
  }

  /** Before the service is started again: later calls wait for the new one. */
  reset(): void {
    this.log.info("reset config");
    this.config.reset();
    this.readiness.reset();
  }
}
