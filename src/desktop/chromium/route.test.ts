/*
 * Sends requests through a real `Route` to a local test network and checks which way they take:
 * straight, through an HTTP proxy or through a SOCKS proxy. The network is started once and
 * shared, while `ServerTrust` and `Route` are made anew for each test, so that no proxy setting or
 * kept connection passes from one test to the next. The tests compare `network.proxied` with the
 * way they expect, and they judge certificates by which requests fail.
 */
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Route } from "@/desktop/chromium/route";
import { ServerTrust } from "@/desktop/chromium/serverTrust";
import { proxyLogin, TestNetwork } from "../../../standins/testNetwork";

let network: TestNetwork;
let folder: string;
let trust: ServerTrust;
let route: Route;

beforeAll(async () => {
  network = await TestNetwork.start(["drive.test"], async (request, response) => {
    response.end(`${request.method} ${request.headers.host}${request.url} ${await text(request)}`);
  });
  folder = await mkdtemp(join(tmpdir(), "nb-route-"));
  await writeFile(join(folder, "ca.pem"), network.certificate.authority);
});

afterAll(async () => {
  network.cleanup.run();
  await rm(folder, { recursive: true });
});

beforeEach(() => {
  // Emptied in place, because the array belongs to the network, which outlives the single test.
  network.proxied.length = 0;
  trust = new ServerTrust();
  trust.setCompany({ base: "https://drive.test", caFile: join(folder, "ca.pem") });
  route = new Route(trust, network.resolveHost);
});

/**
 * A status other than 200 comes back as text, but a connection that fails rejects, since `once`
 * rejects on an "error" event.
 */
async function post(url: string): Promise<string> {
  const request = await route.request(new URL(url), { method: "POST", headers: {} });
  request.end("报告");
  const [answer] = (await once(request, "response")) as [IncomingMessage];
  return answer.statusCode === 200 ? text(answer) : `status ${answer.statusCode}`;
}

/**
 * For a plain address the HTTP proxy sees the whole request, for a secure one just a CONNECT. The
 * SOCKS proxy sees a host and a port both times.
 */
const ways = [
  { name: "directly", start: async () => "", plain: [], secure: [] },
  {
    name: "through an http proxy",
    start: () => network.startHttpProxy(),
    plain: ["POST http://drive.test/a?b=1"],
    secure: ["CONNECT drive.test:443"],
  },
  {
    name: "through a socks proxy",
    start: () => network.startSocksProxy(),
    plain: ["SOCKS drive.test:80"],
    secure: ["SOCKS drive.test:443"],
  },
];

test.each(ways)("goes out $name, with the company's login", async ({ start, plain, secure }) => {
  route.setProxy({ rules: await start(), bypass: "file://,<local>" });
  route.proxyLogin = async () => proxyLogin;
  expect(await post("http://drive.test/a?b=1")).toMatch(/^POST drive.test\/a.* 报告$/);
  expect(network.proxied).toEqual(plain);
  expect(await post("https://drive.test/a")).toBe("POST drive.test/a 报告");
  expect(network.proxied).toEqual([...plain, ...secure]);
  expect(await post("http://intranet/a")).toBe("POST intranet/a 报告"); // a name without a point is local
  expect(network.proxied).toHaveLength(plain.length + secure.length);
});

// The direct way is left out, having no login to lack. `proxyLogin` stays undefined on the fresh
// route.
test.each(ways.slice(1))("fails $name without its login", async ({ start }) => {
  route.setProxy({ rules: await start(), bypass: "" });
  await expect(post("https://drive.test/")).rejects.toThrow();
});

test("ends the connections of the old way when the proxy changes", async () => {
  const old = await route.connect("drive.test", 80);
  // The rules are the empty string before and after. A new bypass list alone ends no connection.
  route.setProxy({ rules: "", bypass: "<local>" });
  expect(old.destroyed).toBe(false);
  // Nothing is expected to listen at this proxy, so the refusal below shows that the new
  // connection did go there.
  route.setProxy({ rules: "http://127.0.0.1:9", bypass: "" });
  expect(old.destroyed).toBe(true);
  await expect(route.connect("drive.test", 80)).rejects.toThrow("ECONNREFUSED");
});

test("lets the company's authority vouch for its own server only", async () => {
  expect(await post("https://drive.test/a")).toContain("drive.test");
  // The company is a host together with a port. With 444 in place of 443 `isCompany` is false, and
  // the company's file has no say.
  await expect(post("https://drive.test:444/")).rejects.toThrow();
  // The two names change roles: drive.test loses the company's authority, and other.test gains it
  // but is not named in the certificate.
  trust.setCompany({ base: "https://other.test", caFile: join(folder, "ca.pem") });
  route.close(); // a kept connection was judged when it was made
  await expect(post("https://drive.test/")).rejects.toThrow("unable to verify");
  await expect(post("https://other.test/")).rejects.toThrow("does not match certificate's altnames");
});
