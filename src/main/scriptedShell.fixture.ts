import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { onTestFinished } from "vitest";
import type { Undo } from "@/common/cleanup";
import type { Calls } from "@/common/contract/calls";
import type { ServiceConfig } from "@/common/contract/shellModules";
import { Events } from "@/common/events";
import { MsgType, type InvokeResponse } from "@/common/ipc/MsgType";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import { ProcessType, setProcessType } from "@/common/utils/ProcessUtils";
import type { LinkKeys } from "@/common/wire/halyxLink";
import { createMemoryDesktop, type MemoryDesktopOptions } from "@/desktop/memory";
import { heldChannels } from "@/main/heldChannels";
import { startApplication } from "@/main/application";
import { claimPorts } from "@/common/node/claimPorts.fixture";
import type { HalyxTransport, LinkRecord } from "@/main/halyx/HalyxSocket";
import type { ServiceChild } from "@/main/service/ServiceSupervisor";

/** A test's own answers of the local service; a throw fails the call, with its `ret`. */
type ServiceScript = { readonly [M in keyof Calls]?: (...args: Parameters<Calls[M]>) => unknown };

/** The local service as the shell sees it: a process with a channel, and its port once it is ready. */
export class ScriptedService extends EventEmitter implements ServiceChild {
  readonly pid = 1;
  readonly signals: string[] = [];
  private readonly waiting = new Map<number, (response: InvokeResponse) => void>();
  private server: Server | undefined;
  private lastSeq = 0;
  private isDead = false;

  constructor(
    readonly config: ServiceConfig,
    private readonly onCall: (method: string, args: readonly unknown[]) => unknown,
  ) {
    super();
  }

  /** For the shell: takes its messages. */
  send(message: object): boolean {
    const { type, data } = message as { type: string; data: InvokeResponse };
    if (type === MsgType.MSG_NODESVR_INVOKE_RESPONSE) this.waiting.get(data.seq)?.(data);
    if (type === MsgType.MSG_NODESVR_HEARTBEAT_PING) this.emit("ping");
    return true;
  }

  tell(type: string, data?: unknown): void {
    this.emit("message", { type, data });
  }

  /** Calls a function of the shell and waits for its answer. */
  ask(method: string, ...params: unknown[]): Promise<InvokeResponse> {
    const seq = ++this.lastSeq;
    return new Promise((resolve) => {
      this.waiting.set(seq, resolve);
      this.tell(MsgType.MSG_NODESVR_INVOKE_REQUEST, { method: `mainService.${method}`, params, seq });
    });
  }

  async listen(): Promise<void> {
    if (this.isDead) return;
    const server = createServer((request, response) => {
      void (async () => {
        const chunks: Buffer[] = [];
        for await (const chunk of request) chunks.push(chunk as Buffer);
        const fields = new URLSearchParams(Buffer.concat(chunks).toString());
        const reply = { head: { cgi: "", ret: 0, msg: "" }, body: undefined as unknown, params: {} };
        try {
          reply.body = await this.onCall(fields.get("method") ?? "", JSON.parse(fields.get("params") ?? "[]") as unknown[]);
        } catch (error) {
          reply.head = { cgi: "", ret: (error as { readonly ret?: number }).ret ?? -5004, msg: String(error) };
        }
        response.end(JSON.stringify(reply));
      })();
    });
    this.server = server;
    await new Promise<void>((resolve) => void server.listen(this.config.NODE_SVR_PORT, "127.0.0.1", resolve));
    this.tell(MsgType.MSG_NODESVR_READY);
  }

  end(signal: "SIGTERM" | "SIGKILL"): void {
    this.signals.push(signal);
    this.die(null, signal);
  }

  die(code: number | null, signal: string | null = null): void {
    this.isDead = true;
    this.server?.close();
    this.server?.closeAllConnections();
    setImmediate(() => this.emit("exit", code, signal));
  }
}

/** Halyx as it answers; a name without an answer stays silent. */
class ScriptedHalyx implements HalyxTransport {
  readonly received: Array<{ readonly name: string; readonly record: LinkRecord }> = [];
  private readonly events = new Events<Record<string, (record: never) => void>>();

  constructor(readonly answers: Record<string, unknown>) {}

  async send(name: string, record: LinkRecord): Promise<void> {
    this.received.push({ name, record });
    if (name in this.answers) setImmediate(() => this.say(`${name}-${String(record["ac_id"])}`, this.answers[name]));
  }

  say(name: string, record: unknown): void {
    this.events.emit(name, record as never);
  }

  on<R>(name: string, listener: (record: R) => void): Undo {
    return this.events.on(name, listener);
  }

  onLink(listener: (isUp: boolean) => void): Undo {
    return this.on("link", listener);
  }

  keys(): LinkKeys {
    return { link: "l".repeat(32), proxyPassword: "p".repeat(32), token: "t".repeat(32) };
  }

  close(): void {}
}

export const session = {
  vlSid: "sid-1",
  vlUin: "7001",
  nimbraUin: "7001",
  vlSkey: "skey-1",
  vlDataTicket: "ticket-1",
  vlHxticket: "hx-1",
  vlUinPwd: "pwd-1",
};

/** What the shell's preferences hold after a sign-in. */
export const storedSession = {
  nimbra_sid: "sid-0",
  nimbra_uin: "7001",
  vl_uin: "7001",
  nimbra_skey: "skey-0",
  corpId: "11",
  vid: "22",
};

export type ShellOptions = {
  readonly stored?: Readonly<Record<string, string | boolean>>;
  readonly service?: ServiceScript;
  readonly halyx?: Record<string, unknown>;
  readonly isHidden?: boolean;
  readonly args?: readonly string[];
  readonly desktop?: MemoryDesktopOptions;
  /** Does what the service does before it is ready. */
  readonly beforeReady?: (service: ScriptedService) => Promise<void> | void;
};

/** The whole shell on a desktop in memory, with a scripted service and a scripted Halyx beside it. */
export async function startScriptedShell(options: ShellOptions = {}) {
  setProcessType(ProcessType.MAIN);
  const userData = mkdtempSync(join(tmpdir(), "nimbra-shell-"));
  const preference = new Preference(userData, new Sealer(userData));
  for (const [name, value] of Object.entries(options.stored ?? {})) await preference.set(name, value);
  const desktop = createMemoryDesktop({ heldChannels, profile: userData, ...options.desktop });
  await desktop.app.takeSingleInstanceLock();
  const halyx = new ScriptedHalyx({
    halyx_getVid: { ret: 0, data: { corpId: "11", vid: "22", code: "c", vcode: "v" } },
    halyx_getHalyxProxyConfig: { ret: 0, data: {} },
    ...options.halyx,
  });
  const calls: string[] = [];
  const services: ScriptedService[] = [];
  const answers: ServiceScript = {
    "LoginManager.followHalyxLogin": async () => {
      await services.at(-1)?.ask("setCookie", { ...session, vid: "22" });
      return { ...session, lastTimeLoginCorpId: "11", lastTimeLoginVid: "22" };
    },
    "CorpManager.setCorpIdIntoCookie": (corpId) => services.at(-1)?.ask("setCookie", { corpId }),
    ...options.service,
  };
  const started = startApplication({
    desktop,
    transport: halyx,
    preference,
    shellStartTime: Date.now(),
    ports: await claimPorts(),
    args: options.args ?? [],
    isHidden: options.isHidden ?? false,
    onMainWindowShown() {},
    forkService({ config }) {
      const service = new ScriptedService(config, (method, args) => {
        calls.push(method);
        return (answers[method as keyof Calls] as ((...args: readonly unknown[]) => unknown) | undefined)?.(...args);
      });
      services.push(service);
      setImmediate(() => void Promise.resolve(options.beforeReady?.(service)).then(() => service.listen()));
      return service;
    },
  });
  desktop.app.markReady();
  const pages = () => desktop.windows.all().map((window) => window.page.url().replace("http://nimbra.localhost/", ""));
  return {
    desktop,
    halyx,
    preference,
    userData,
    calls,
    services,
    started,
    /** Addresses of the open windows. */
    pages,
    async stop() {
      desktop.app.quit();
      while (desktop.machine.exitCode === undefined) await sleep(5);
      rmSync(userData, { recursive: true, force: true });
    },
  };
}

/** The same at work until the test ends: somebody is signed in, the main window is open, and the service can be spoken for. */
export async function openMainWindow(options: ShellOptions = {}) {
  const shell = await startScriptedShell({ stored: storedSession, ...options });
  onTestFinished(() => shell.stop());
  await shell.started;
  await shell.desktop.settled();
  while (!shell.services[0]?.listenerCount("message")) await sleep(5);
  const [window] = shell.desktop.windows.all();
  if (!window) throw new Error("the main window has not opened");
  return { ...shell, window, service: shell.services[0] };
}
