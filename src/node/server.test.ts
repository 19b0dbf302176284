/*
 * Runs the built service as a real child process and plays its parent over IPC. Each test gets its
 * own user folder and a held port, whose socket the child inherits. `start` gathers log lines and
 * lifecycle messages in one list, `heard`, on which the tests wait, and also gives a promise of
 * the exit.
 */
import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import { createInvoke } from "@/common/invoke";
import { postFromNode } from "@/common/node/postFromNode";
import { Channel } from "@/common/ipc/Channel";
import { MsgType, type InvokeRequest } from "@/common/ipc/MsgType";
import type { LogLine } from "@/common/logsink";
import { claimPorts } from "@/common/node/claimPorts.fixture";
import { holdFreePort, type HeldPort } from "@/common/node/freePort";

let userData: string;
let child: ChildProcess;
let held: HeldPort;
const taken = createServer();
beforeEach(async () => {
  userData = mkdtempSync(join(tmpdir(), "nb-service-"));
  held = await holdFreePort(await claimPorts());
});
afterEach(() => {
  // The child may still be running if a test failed midway; killing one that has already ended
  // does no harm.
  child.kill("SIGKILL");
  taken.close();
  held.release();
  rmSync(userData, { recursive: true });
});

/** The least that the program expects of a parent: nobody is signed in. */
function start(env: NodeJS.ProcessEnv, startUp = "{}") {
  const paths = JSON.stringify({ name: "Nimbra", appPath: "/", userData, temp: tmpdir(), exe: "/nimbra" });
  // The order of `stdio` sets the descriptors: 3 is the IPC channel and 4 the listening socket.
  child = fork(fileURLToPath(entryFile("service")), [paths, startUp], {
    env: { ...process.env, ...env },
    stdio: ["ignore", "inherit", "inherit", "ipc", held.socket],
  });
  const channel = new Channel(child);
  const heard: string[] = [];
  channel.on<LogLine>(MsgType.MSG_LOGSINK, ({ msg }) => void heard.push(msg.join(" ")));
  channel.on<InvokeRequest>(MsgType.MSG_NODESVR_INVOKE_REQUEST, ({ seq }) => {
    // Calls that carry a `seq` expect a response, so each gets an empty result under the same
    // number.
    if (seq !== undefined) channel.send(MsgType.MSG_NODESVR_INVOKE_RESPONSE, { seq, result: "" });
  });
  for (const type of [MsgType.MSG_NODESVR_READY, MsgType.MSG_NODESVR_INIT_ERROR, MsgType.MSG_NODESVR_HEARTBEAT_PONG])
    channel.on(type, () => void heard.push(type));
  // Listening starts at once, so that a child that ends early is not missed.
  const ended = once(child, "exit") as Promise<[number | null, string | null]>;
  return { channel, heard, ended };
}

test("listens, answers its parent and callers with the token, and ends when the parent is gone", async () => {
  const { channel, heard, ended } = start({ NODE_HTTP_IPC_TOKEN: "47110815" });
  // The `s` flag lets the dots run across line breaks within the joined log.
  await expect.poll(() => heard.join()).toMatch(/msg_nodesvr_ready.*http:/s);
  channel.send(MsgType.MSG_NODESVR_HEARTBEAT_PING);
  await expect.poll(() => heard).toContain(MsgType.MSG_NODESVR_HEARTBEAT_PONG);

  const invokeWith = (token: number) =>
    createInvoke({ getToken: () => token, getPort: () => held.port, onRestart: () => {}, post: postFromNode });
  expect(await invokeWith(47110815)("RestManager.getAdminServerConfigBashUrl")).toBe("");
  // A wrong token brings an empty object and not the result `""`, which is how the two calls are
  // told apart.
  expect(await invokeWith(47110816)("RestManager.getAdminServerConfigBashUrl")).toEqual({});
  // The token must not appear in the log lines sent to the parent.
  expect(heard.join()).not.toContain("47110815");

  child.disconnect();
  // Code 0 with no signal shows that the child ended by itself and was not killed.
  expect(await ended).toEqual([0, null]);
});

/**
 * `want` is a part of the logged error; `startUp` replaces the second argument, which is otherwise
 * `{}`.
 */
const badStarts = [
  { name: "its port is taken", env: { NODE_HTTP_IPC_TOKEN: "1" }, isTaken: true, want: "EADDRINUSE" },
  { name: "it has no token", env: {}, want: "withoutatoken" },
  { name: "its arguments are no JSON", env: { NODE_HTTP_IPC_TOKEN: "1" }, startUp: "{", want: "JSON" },
  { name: "its store can't be opened", env: { NODE_HTTP_IPC_TOKEN: "1" }, isBlocked: true, want: "Error" },
];
test.each(badStarts)("tells its parent and ends when $name", async ({ env, startUp, isTaken, isBlocked, want }) => {
  // A plain file under the folder's name keeps the folder from being created.
  if (isBlocked) writeFileSync(join(userData, "sqlite3"), "a plain file where the folder should be");
  // The port must be occupied before the child starts, hence the wait for "listening".
  if (isTaken) await once(taken.listen(held.port, "127.0.0.1"), "listening");
  const { heard, ended } = start(env, startUp);
  expect(await ended).toEqual([1, null]);
  // The exit may be noticed before the last IPC messages have been handled, so this polls.
  await expect.poll(() => heard).toContain(MsgType.MSG_NODESVR_INIT_ERROR);
  expect(heard.find((line) => line.includes("initServer error"))).toContain(want);
});
