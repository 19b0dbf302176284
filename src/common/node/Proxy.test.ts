import { get as getPlain, type RequestOptions } from "node:http";
import { get as getSecure } from "node:https";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Proxy, type TrustMode } from "@/common/node/Proxy";
import { TestNetwork } from "../../../standins/testNetwork";

const host = "drive.company.example";
let network: TestNetwork;

beforeAll(async () => {
  network = await TestNetwork.start([host], (_request, response) => response.end("served"));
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

test("without a proxy: the system's renewed root takes the place of the expired one", async () => {
  const { port } = network.resolveHost(host, 443);
  const { authority, expiredAuthority } = network.certificate;
  const reads = (proxy: Proxy, mode: TrustMode) =>
    proxy
      .getProxyConfig(mode, { isCerError: true })
      .then(({ httpsAgent }) => read(`https://127.0.0.1:${port}/`, { agent: httpsAgent }));
  const off = async () => ({ switch: "off" }) as const;

  await expect(reads(new Proxy(off, async () => [expiredAuthority]), "ALL_CA")).rejects.toThrow("certificate has expired");
  const unreadable = "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";
  const proxy = new Proxy(off, async () => [unreadable, expiredAuthority, authority]);
  await expect(reads(proxy, "ALL_CA_EXPECT_EXPIRED")).resolves.toBe("served");
});

test("a certificate that fails again and again makes up no new list of roots until the system has others", async () => {
  let roots = [network.certificate.expiredAuthority];
  const proxy = new Proxy(
    async () => ({ switch: "off" }),
    async () => [...roots],
  );
  const agentAfterError = async () => (await proxy.getProxyConfig("ALL_CA", { isCerError: true })).httpsAgent;
  const first = await agentAfterError();
  expect(await agentAfterError()).toBe(first);
  roots = [network.certificate.authority];
  expect(await agentAfterError()).not.toBe(first);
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
