/*
 * Runs the same tests over a plain HttpRoad and over a BusyRoad, against one local network with an
 * echoing server and proxies that note what passes through them. Tests build their own roads, so
 * that agents, kept connections and what was learnt from certificate errors start anew. The
 * network and its list `proxied` are shared, and the list is emptied before each test. It tells
 * whether a request took the proxy and whether a connection was used again.
 */
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { BusyRoad } from "@/common/node/BusyRoad";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import { issueServerCertificate } from "../../../standins/certificates";
import { proxyLogin, TestNetwork } from "../../../standins/testNetwork";

/**
 * The ending `.example` is reserved, so a request for this name arrives only when a proxy finds
 * the server for it.
 */
const host = "drive.company.example";
let network: TestNetwork;

beforeAll(async () => {
  const sockets = new WebSocketServer({ noServer: true });
  sockets.on("connection", (socket) => socket.send("hello"));
  network = await TestNetwork.start(
    [host],
    (request, response) => request.pipe(response),
    (request, socket, head) => sockets.handleUpgrade(request, socket, head, (each) => sockets.emit("connection", each)),
  );
});
afterAll(() => network.cleanup.run());
beforeEach(() => void network.proxied.splice(0));

/**
 * With a limit of 0 the first request is already one too many (1 > 0), so `read` takes the thread
 * from the start. `open` and `findAgent` are inherited, so what uses these runs in this process
 * both times.
 */
const roads = [
  { name: "by itself", open: (proxy: Proxy) => new HttpRoad(proxy) },
  { name: "by a thread of its own", open: (proxy: Proxy) => new BusyRoad(proxy, 0) },
];
describe.each(roads)("$name", ({ open }) => {
  function build({ type = "http", address = "", login = {}, systemRoots = [] as readonly string[] }): HttpRoad {
    const { hostname, port } = address ? new URL(address) : { hostname: "", port: "" };
    const setting = { switch: address ? "on" : "off", type, host: hostname, port, ...login } as never;
    return open(
      new Proxy(
        async () => setting,
        async () => systemRoots,
      ),
    );
  }

  const post = async (road: HttpRoad, address: string, authorityFile?: string): Promise<string> =>
    (await road.read(address, { method: "POST", body: "echo", silenceMs: 5000, authorityFile })).body.toString();

  async function greet(road: HttpRoad, address: string): Promise<string> {
    const socket = new WebSocket(address, { agent: await road.findAgent(address) });
    const [message] = (await once(socket, "message")) as [Buffer];
    socket.close();
    return message.toString();
  }

  const plainRequest = `POST http://${host}/`;
  // An HTTP proxy sees each plain request, hence two entries for two posts; a SOCKS proxy sees
  // just the connection, which the second post uses again. An entry without `login` gets
  // `proxyLogin` in the test.
  const proxies = [
    { name: "HTTP", type: "http", start: () => network.startHttpProxy(null), login: {}, plain: [plainRequest, plainRequest] },
    { name: "HTTP with a login", type: "http", start: () => network.startHttpProxy(), plain: [plainRequest, plainRequest] },
    { name: "SOCKS5 with a login", type: "socks", start: () => network.startSocksProxy(), plain: [`SOCKS ${host}:80`] },
  ];
  test.each(proxies)("all servers are reached through a proxy: $name", async ({ type, start, login = proxyLogin, plain }) => {
    const road = build({ type, address: await start(), login, systemRoots: [network.certificate.authority] });
    // This failure has to come first: here only a certificate error sets the trust mode with which
    // the system's roots are read. A BusyRoad also leaves its thread then, as that one began
    // without these roots.
    await expect(post(road, `https://${host}/`)).rejects.toThrow("unable to verify the first certificate");
    network.proxied.length = 0;
    for (let n = 0; n < 2; n++) expect(await post(road, `https://${host}/`)).toBe("echo"); // the system's roots count by now
    expect(network.proxied).toEqual([expect.stringContaining(`${host}:443`)]); // the connection was used again
    // No free connection is left after this, so the next post needs a second tunnel. The trust
    // mode stays, so the certificate doesn't fail again.
    road.closeIdle();
    expect(await post(road, `https://${host}/`)).toBe("echo");
    expect(network.proxied).toHaveLength(2);
    network.proxied.length = 0;
    for (let n = 0; n < 2; n++) expect(await post(road, `http://${host}/`)).toBe("echo");
    expect(network.proxied).toEqual(plain);
    expect([await greet(road, `wss://${host}/`), await greet(road, `ws://${host}/`)]).toEqual(["hello", "hello"]);
  });

  test("a proxy that keeps silent ends no later than the request allows", async () => {
    const silent = createServer().listen(0, "127.0.0.1");
    await once(silent, "listening");
    const sockets: Socket[] = [];
    silent.on("connection", (socket) => sockets.push(socket));
    onTestFinished(() => {
      silent.close();
      for (const socket of sockets) socket.destroy();
    });
    const address = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
    for (const type of ["http", "socks"]) {
      const road = build({ type, address });
      // The tunnel is never set up, so both limits must already count while the proxy is being
      // asked, not only once the server is reached.
      await expect(road.open(`https://${host}/`, { silenceMs: 100 })).rejects.toThrow("for 100ms");
      await expect(road.open(`https://${host}/`, { timeoutMs: 100 })).rejects.toThrow("timeout of 100ms");
    }
  });

  const refusals = [
    { type: "http", start: () => network.startHttpProxy(), failure: "status 407" },
    { type: "socks", start: () => network.startSocksProxy(), failure: "Authentication failed" },
  ];
  test.each(refusals)("each request hears of a wrong password for a proxy of type $type", async ({ type, start, failure }) => {
    const road = build({ type, address: await start(), login: { username: "company", password: "wrong" } });
    // A 407 may arrive as an ordinary answer; turning each answer into an error lets one
    // expectation cover both types of proxy.
    const ask = () => road.read(`https://${host}/`, {}).then(({ status }) => Promise.reject(new Error(`status ${status}`)));
    for (let n = 0; n < 2; n++) await expect(ask()).rejects.toThrow(failure);
  });

  test("the company's authority alone vouches for its server, to which no proxy leads", async () => {
    const folder = await mkdtemp(join(tmpdir(), "nb-road-"));
    onTestFinished(() => rm(folder, { recursive: true }));
    const authorityFile = join(folder, "authority.pem");
    const { authority } = network.certificate;
    const road = build({ address: await network.startHttpProxy(null), systemRoots: [authority] });
    const address = `https://127.0.0.1:${network.resolveHost(host, 443).port}/`;

    await expect(post(road, address, authorityFile)).rejects.toThrow("ENOENT");
    // The authority of another certificate. The right one is among the system's roots, so the
    // failure shows that those don't count here. It also makes the road drop what it kept of this
    // file; otherwise the renewed one would not be read.
    await writeFile(authorityFile, (await issueServerCertificate()).authority);
    await expect(post(road, address, authorityFile)).rejects.toThrow(/certificate/);
    await writeFile(authorityFile, authority); // renewed by the host app
    expect(await post(road, address, authorityFile)).toBe("echo");
    expect(network.proxied).toEqual([]);
  });

  test("while nobody can tell the proxy, and no longer, requests go directly", async () => {
    const { hostname, port } = new URL(await network.startHttpProxy(null));
    let isKnown = false;
    const readSetting = async () => {
      if (!isKnown) throw new Error("the store is busy");
      return { switch: "on", type: "http", host: hostname, port } as never;
    };
    const road = open(new Proxy(readSetting));
    const reached = post(road, `https://127.0.0.1:${network.resolveHost(host, 443).port}/`);
    // This failure proves the direct way: the server was reached and showed its certificate.
    await expect(reached).rejects.toThrow("unable to verify the first certificate");
    isKnown = true;
    expect(await post(road, `http://${host}/`)).toBe("echo");
  });

  test("once a certificate has failed, the system's roots count for all requests of a moment", async () => {
    const road = build({ systemRoots: [network.certificate.authority] });
    const address = `https://127.0.0.1:${network.resolveHost(host, 443).port}/`;
    await expect(post(road, address)).rejects.toThrow("unable to verify the first certificate");
    // The first of the five clears the doubt as it asks for its agents, so the other four ask
    // without it, perhaps before the roots are read. They must get these roots all the same. A
    // BusyRoad begins one thread for all five.
    const answers = await Promise.allSettled(Array.from({ length: 5 }, () => post(road, address)));
    expect(answers.map(({ status }) => status)).toEqual(Array(5).fill("fulfilled"));
  });
});
