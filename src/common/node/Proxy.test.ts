import { get as getPlain, type RequestOptions } from "node:http";
import { get as getSecure } from "node:https";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type ClientOptions, WebSocket, WebSocketServer } from "ws";
import { Proxy, type TrustMode } from "@/common/node/Proxy";
import { proxyLogin, TestNetwork } from "../../../standins/testNetwork";

const host = "drive.company.example";
let network: TestNetwork;

beforeAll(async () => {
  const sockets = new WebSocketServer({ noServer: true });
  sockets.on("connection", (socket) => socket.on("message", (data) => socket.send(data)));
  network = await TestNetwork.start(
    [host],
    (_request, response) => response.end("served"),
    (request, socket, head) => sockets.handleUpgrade(request, socket, head, (each) => sockets.emit("connection", each)),
  );
});
afterAll(() => network.cleanup.run());

function read(address: string, options: RequestOptions): Promise<string> {
  const get = address.startsWith("https:") ? getSecure : getPlain;
  return new Promise((resolve, reject) => {
    get(address, options, (response) => {
      if (response.statusCode !== 200) reject(new Error(`status ${response.statusCode}`));
      response.setEncoding("utf8").on("data", resolve);
    }).on("error", reject);
  });
}

function talk(address: string, options: ClientOptions): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address, options);
    socket.on("open", () => socket.send("hello"));
    socket.on("error", reject);
    socket.on("message", (data) => {
      resolve((data as Buffer).toString());
      socket.close();
    });
  });
}

const ways = [
  { name: "HTTP", type: "http", start: () => network.startHttpProxy(null), login: {} },
  { name: "HTTP with a login", type: "http", start: () => network.startHttpProxy(), login: proxyLogin },
  { name: "SOCKS5 with a login", type: "socks", start: () => network.startSocksProxy(), login: proxyLogin },
];

test.each(ways)(
  "servers with the company's own root, and without any, are reached through a proxy: $name",
  async ({ type, start, login }) => {
    const { hostname, port } = new URL(await start());
    const setting = { switch: "on", type, host: hostname, port, ...login } as const;
    const proxy = new Proxy(
      async () => setting as never,
      async () => [network.certificate.authority],
    );

    // Clients choose how to go on by this text, so it has to reach them through the proxy too.
    const first = await proxy.getProxyConfig();
    await expect(read(`https://${host}/`, { agent: first.httpsAgent })).rejects.toThrow("unable to verify the first certificate");

    const { httpAgent, httpsAgent } = await proxy.getProxyConfig("ALL_CA", { isCerError: true });
    network.proxied.length = 0;
    expect(await read(`https://${host}/`, { agent: httpsAgent })).toBe("served");
    expect(await talk(`wss://${host}/socket`, { agent: httpsAgent })).toBe("hello");
    expect(await read(`http://${host}/`, { agent: httpAgent })).toBe("served");
    expect(network.proxied).toEqual([`${host}:443`, `${host}:443`, host].map((to) => expect.stringContaining(to)));
  },
);

const refusals = [
  { type: "http", start: () => network.startHttpProxy(), failure: "status 407" },
  { type: "socks", start: () => network.startSocksProxy(), failure: "Authentication failed" },
];

test.each(refusals)("a wrong password for a proxy of type $type fails the request", async ({ type, start, failure }) => {
  const { hostname, port } = new URL(await start());
  const setting = { switch: "on", type, host: hostname, port, username: "company", password: "wrong" } as const;
  const { httpsAgent } = await new Proxy(async () => setting as never).getProxyConfig();
  await expect(read(`https://${host}/`, { agent: httpsAgent })).rejects.toThrow(failure);
});

test("without a proxy: the system's renewed root takes the place of the expired one", async () => {
  const { port } = network.resolveHost(host, 443);
  const { authority, expiredAuthority } = network.certificate;
  const reads = (proxy: Proxy, mode: TrustMode) =>
    proxy
      .getProxyConfig(mode, { isCerError: true })
      .then(({ httpsAgent }) => read(`https://127.0.0.1:${port}/`, { agent: httpsAgent }));
  const off = async () => ({ switch: "off" }) as const;

  await expect(reads(new Proxy(off, async () => [expiredAuthority]), "ALL_CA")).rejects.toThrow("certificate has expired");
  await expect(reads(new Proxy(off, async () => [expiredAuthority, authority]), "ALL_CA_EXPECT_EXPIRED")).resolves.toBe("served");
});

test("a failed read of the setting is forgotten; a good one is kept until the setting changes", async () => {
  const setting = { switch: "on", type: "http", host: "10.0.0.1", port: 80, username: "u", password: "" } as const;
  const readSetting = vi.fn(async () => setting).mockRejectedValueOnce(new Error("service is starting"));
  const proxy = new Proxy(readSetting);
  await expect(proxy.getProxy()).rejects.toThrow("service is starting");
  expect(await proxy.getProxy()).toEqual({ type: "http", host: "10.0.0.1", port: 80 });
  await proxy.getProxy();
  expect(readSetting).toHaveBeenCalledTimes(2);

  readSetting.mockResolvedValue({ ...setting, port: "" } as never);
  proxy.updateProxy();
  expect(await proxy.getProxy()).toBeNull();
});
