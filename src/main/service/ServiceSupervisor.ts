import { Channel, type ProcessLink } from "@/common/ipc/Channel";
import { toErrorRecord, type ErrorRecord } from "@/common/ipc/errorRecord";
import { MsgType, type InvokeRequest, type InvokeResponse } from "@/common/ipc/MsgType";
import { log as writeLine, Logger, type LogLine } from "@/common/logsink";
import type { BaseController, ServiceStart } from "@/main/service/BaseController";
import type { EventCenter } from "@/main/lib/shellEvents";

/** The local service's process, as far as its supervision needs it. */
export type ServiceChild = ProcessLink & {
  readonly pid?: number;
  once(event: "exit", listener: (code: number | null, signal: string | null) => void): unknown;
  once(event: "error", listener: (error: Error) => void): unknown;
  /** Signals the child with everything that it has started. */
  end(signal: "SIGTERM" | "SIGKILL"): void;
};

export type SupervisorOptions = {
  readonly fork: (start: ServiceStart) => ServiceChild;
  readonly base: BaseController;
  readonly events: EventCenter;
  /** Runs the shell function that the service names. */
  readonly answer: (request: InvokeRequest) => unknown;
  /** The service could not be started. Nothing more is tried. */
  readonly onGivenUp: (reason: string) => void;
  /** It dies again and again, and is started again and again. Told once. */
  readonly onUnsteady: () => void;
  readonly heartbeatMs?: number;
  readonly stopLimitMs?: number;
  readonly readyLimitMs?: number;
  /** Before the second restart in a row; each further one waits twice as long. */
  readonly firstPauseMs?: number;
};

const mostFailedStarts = 3;
const mostMissedPongs = 3;
/** After so many ends in a row the member is told. */
const unsteadyAfter = 5;
const longestPauseMs = 60_000;
/** A service that has worked for so long has nothing to do with earlier ends. */
const steadyMs = 600_000;

/** Starts the local service, answers it, and starts it again when it dies or hangs. */
export class ServiceSupervisor {
  private readonly log = new Logger("ServiceSupervisor");
  private child: ServiceChild | undefined;
  private isStopping = false;
  private failedStarts = 0;
  /** In a row, but for those of a port that was taken. */
  private ends = 0;
  private isUnsteadyTold = false;
  private pause: NodeJS.Timeout | undefined;
  private lastFailure = "";

  constructor(private readonly options: SupervisorOptions) {}

  async start(): Promise<void> {
    const start = await this.options.base.prepareStart();
    if (this.isStopping) return;
    const child = this.options.fork(start);
    this.child = child;
    this.log.info(`local service ${child.pid} starts at port ${start.config.NODE_SVR_PORT}`);
    const channel = new Channel(child);
    let readyAt = 0;
    const limit = setTimeout(() => {
      this.lastFailure = "the local service does not get ready";
      child.end("SIGKILL");
    }, this.options.readyLimitMs ?? 60_000);
    let heartbeat: NodeJS.Timeout | undefined;
    channel.on<LogLine>(MsgType.MSG_LOGSINK, ({ level, msg }) => writeLine(level, ...msg));
    channel.on<InvokeRequest>(MsgType.MSG_NODESVR_INVOKE_REQUEST, (request) => void this.answer(channel, request));
    channel.on<ErrorRecord>(MsgType.MSG_NODESVR_INIT_ERROR, ({ message }) => void (this.lastFailure = message));
    channel.on(MsgType.MSG_NODESVR_READY, () => {
      readyAt = performance.now();
      clearTimeout(limit);
      this.failedStarts = 0;
      heartbeat = this.watchHeartbeat(child, channel);
      this.options.events.emit("NODE_SERVER_READY");
    });
    const end = once((reason: string) => {
      clearTimeout(limit);
      clearInterval(heartbeat);
      channel.disconnect();
      this.child = undefined;
      if (this.isStopping) return;
      this.log.error(`local service ${child.pid} ended: ${reason}`);
      if (readyAt > 0 && performance.now() - readyAt > steadyMs) this.ends = 0;
      void this.restart(readyAt > 0);
    });
    child.once("exit", (code, signal) => end(signal ?? `code ${code}`));
    child.once("error", (error) => end(error.message));
  }

  /** In order first, so that its stores are closed; by force when that takes too long. */
  async stop(): Promise<void> {
    this.isStopping = true;
    clearTimeout(this.pause);
    const { child } = this;
    if (!child) return;
    const ended = new Promise<void>((resolve) => void child.once("exit", () => resolve()));
    const force = setTimeout(() => child.end("SIGKILL"), this.options.stopLimitMs ?? 6_000);
    child.end("SIGTERM");
    await ended;
    clearTimeout(force);
  }

  private async restart(wasReady: boolean): Promise<void> {
    const wasPortTaken = await this.options.base.hasLostPort(); // the service is not to blame
    if (this.isStopping) return;
    if (!wasReady && !wasPortTaken) this.failedStarts++;
    if (!wasPortTaken) this.ends++;
    if (this.failedStarts >= mostFailedStarts) {
      this.log.fatal(`local service failed to start ${this.failedStarts} times`);
      this.options.onGivenUp(this.lastFailure);
      return;
    }
    this.options.base.reset();
    if (wasReady) this.options.events.emit("NODE_SVR_RESTART");
    if (this.ends >= unsteadyAfter && !this.isUnsteadyTold) {
      this.isUnsteadyTold = true;
      this.options.onUnsteady();
    }
    this.pause = setTimeout(() => void this.start(), wasPortTaken ? 0 : this.nextPauseMs());
  }

  /** None before the first restart; calls wait meanwhile. */
  private nextPauseMs(): number {
    const { firstPauseMs = 1_000 } = this.options;
    return this.ends < 2 ? 0 : Math.min(longestPauseMs, firstPauseMs * 2 ** (this.ends - 2));
  }

  private watchHeartbeat(child: ServiceChild, channel: Channel): NodeJS.Timeout {
    let unanswered = 0;
    channel.on(MsgType.MSG_NODESVR_HEARTBEAT_PONG, () => void (unanswered = 0));
    return setInterval(() => {
      if (unanswered >= mostMissedPongs) {
        this.log.error(`local service ${child.pid} does not answer`);
        child.end("SIGKILL");
        return;
      }
      unanswered++;
      channel.send(MsgType.MSG_NODESVR_HEARTBEAT_PING);
    }, this.options.heartbeatMs ?? 10_000);
  }

  /** Every request with a number is answered: the service waits for it without a limit. */
  private async answer(channel: Channel, request: InvokeRequest): Promise<void> {
    const { seq, method } = request;
    let response: Omit<InvokeResponse, "seq">;
    try {
      response = { result: await this.options.answer(request) };
    } catch (error) {
      this.log.error(`${method} failed`, error);
      response = { error: toErrorRecord(error) };
    }
    if (seq !== undefined) channel.send(MsgType.MSG_NODESVR_INVOKE_RESPONSE, { seq, ...response });
  }
}

function once<Args extends unknown[]>(run: (...args: Args) => void): (...args: Args) => void {
  let hasRun = false;
  return (...args) => {
    if (hasRun) return;
    hasRun = true;
    run(...args);
  };
}
