/*
 * Runs the supervisor together with a BaseController on loopback ports, with scripted services in
 * place of forked processes. Each test hands start a script that decides, for every service
 * forked, whether it listens, dies or stays silent, and then waits for the recorded services and
 * callbacks to show the outcome. The supervisor and the servers that occupy ports are kept at
 * module level, so that the cleanup after each test can reach them. Intervals are shortened
 * through the supervisor's options, while timers and ports are real.
 */
import { createServer, type Server } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { ServiceSupervisor, type SupervisorOptions } from "@/main/service/ServiceSupervisor";
import { BaseController, type ServiceStart } from "@/main/service/BaseController";
import { claimPorts } from "@/common/node/claimPorts.fixture";
import { createEventCenter } from "@/main/lib/shellEvents";
import { ScriptedService } from "@/main/scriptedShell.fixture";

let firstPort: number;
beforeAll(async () => {
  firstPort = await claimPorts();
});

let supervisor: ServiceSupervisor | undefined;
let others: Server[] = [];
afterEach(async () => {
  await supervisor?.stop();
  // splice(0) empties the list as it hands over the servers, so the next test begins with none and
  // can count from firstPort again.
  for (const other of others.splice(0)) other.close();
});

/**
 * Resolves once the port is held. The server is listed at once, so it is closed even when the test
 * ends earlier.
 */
const take = (port: number): Promise<void> =>
  new Promise((resolve) => void others.push(createServer().listen(port, "127.0.0.1", resolve)));

type Script = (service: ScriptedService, services: readonly ScriptedService[]) => void;

function start(onStart: Script, times: Partial<SupervisorOptions> = {}) {
  const events = createEventCenter();
  const base = new BaseController(events, firstPort);
  const services: ScriptedService[] = [];
  const onGivenUp = vi.fn();
  const fork = ({ config }: ServiceStart): ScriptedService => {
    const service = new ScriptedService(config, () => undefined);
    services.push(service);
    // The supervisor attaches its listeners only after fork has returned; a script run inside fork
    // could let the service die unheard.
    setImmediate(() => onStart(service, services));
    return service;
  };
  const onUnsteady = vi.fn();
  const does = { fork, base, events, answer: () => undefined, onGivenUp, onUnsteady };
  // times comes last, so a test can replace the pause of 1 ms.
  supervisor = new ServiceSupervisor({ ...does, firstPauseMs: 1, ...times });
  void supervisor.start();
  return { base, services, onGivenUp, onUnsteady };
}

test("the service gets the first free port, and callers wait until it is ready", async () => {
  await take(firstPort);
  let isReady = false;
  const { base, services } = start(() => {});
  void base.getNodeServerState().then(() => (isReady = true));
  await vi.waitFor(() => expect(services).toHaveLength(1));
  expect(isReady).toBe(false);
  await services[0]?.listen();
  await base.getNodeServerState();
  expect((await base.getConfig()).NODE_SVR_PORT).toBe(firstPort + 1);
});

test("a port that is taken meanwhile is no failure of the service: it gets another one, however often", async () => {
  const { services, onGivenUp, base } = start((service, all) => {
    // The list already holds the service itself, so the first four lose their port and the fifth
    // listens. The port must be taken before the service dies, because the supervisor checks for a
    // lost port after the exit. Four such deaths would exceed the limit of three failed starts if
    // they counted.
    if (all.length > 4) void service.listen();
    else void take(service.config.NODE_SVR_PORT).then(() => service.die(1));
  });
  await base.getNodeServerState();
  expect(services.map(({ config }) => config.NODE_SVR_PORT - firstPort)).toEqual([0, 1, 2, 3, 4]);
  expect(onGivenUp).not.toHaveBeenCalled();
});

test("after three failed starts in a row nothing more is tried", async () => {
  const { services, onGivenUp } = start((service) => service.die(1));
  await vi.waitFor(() => expect(onGivenUp).toHaveBeenCalledOnce());
  expect(services).toHaveLength(3);
});

test("a service that stops answering is ended and started again", async () => {
  const onAnswered = vi.fn();
  const { services } = start(
    (service, all) => {
      // The first service stays silent: it gets three pings and is killed at the fourth tick. More
      // than ten answers therefore prove that pongs reset the count.
      if (all.length > 1)
        service.on("ping", () => {
          service.tell(MsgType.MSG_NODESVR_HEARTBEAT_PONG);
          onAnswered();
        });
      void service.listen();
    },
    { heartbeatMs: 10 },
  );
  // More than any silent one is sent.
  await vi.waitFor(() => expect(onAnswered.mock.calls.length).toBeGreaterThan(10));
  expect(services.map(({ signals }) => signals[0])).toEqual(["SIGKILL", undefined]);
});

test("a service that never gets ready counts as a failed start", async () => {
  const { services, onGivenUp } = start(() => {}, { readyLimitMs: 10 });
  await vi.waitFor(() => expect(onGivenUp).toHaveBeenCalledWith("the local service does not get ready"));
  // One signal each: the heartbeat, which could also kill, begins only when a service is ready.
  expect(services.map(({ signals }) => signals)).toEqual(Array(3).fill(["SIGKILL"]));
});

test("one that dies again and again is started with growing pauses, and the member is told once", async () => {
  const startedAt: number[] = [];
  const { onGivenUp, onUnsteady } = start(
    (service, all) => {
      startedAt.push(performance.now());
      // Being ready resets the failed starts, so seven deaths do not lead to giving up. The eighth
      // service stays alive.
      void service.listen().then(() => all.length < 8 && service.die(1));
    },
    { firstPauseMs: 20 },
  );
  await vi.waitFor(() => expect(startedAt).toHaveLength(8));
  const pauses = startedAt.slice(1).map((time, n) => time - startedAt[n]!);
  // The first end has no pause, the second waits 20 * 2 ** 0 = 20 ms, the seventh 20 * 2 ** 5 =
  // 640 ms. Two milliseconds are allowed for timer rounding.
  for (const [n, atLeast] of [0, 20, 40, 80, 160, 320, 640].entries()) expect(pauses[n]).toBeGreaterThan(atLeast - 2);
  expect(pauses[0]).toBeLessThan(500);
  expect(onUnsteady).toHaveBeenCalledOnce();
  expect(onGivenUp).not.toHaveBeenCalled();
});

test("the program ends without another service while the next start waits", async () => {
  let ends = 0;
  const die = async (service: ScriptedService): Promise<void> => {
    await service.listen();
    service.die(1);
    ends++;
  };
  const { services } = start((service) => void die(service), { firstPauseMs: 1_000 });
  // The first end restarts without a pause, the second has to wait 1,000 ms; stop has to fall into
  // that wait.
  await vi.waitFor(() => expect(ends).toBe(2), { interval: 5 });
  await supervisor?.stop();
  // Longer than the pause, so a restart that survived stop would show up as a third service.
  await sleep(1_200);
  expect(services).toHaveLength(2);
});
