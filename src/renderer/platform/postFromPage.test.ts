import { afterEach, expect, test, vi } from "vitest";
import { createPostFromPage } from "@/renderer/platform/postFromPage";

afterEach(() => void vi.unstubAllGlobals());

test("calls that wait for a silent server leave the others a connection, for the browser opens six to one host", async () => {
  const hosts: string[] = [];
  const answers: Array<() => void> = [];
  vi.stubGlobal("fetch", (address: string) => {
    hosts.push(new URL(address).hostname);
    return new Promise((done) => answers.push(() => done(Response.json({}))));
  });
  const post = createPostFromPage(12);
  const call = () => post("http://127.0.0.1:80/invoke", "", { headers: {}, timeout: 0 });
  const calls = Array.from({ length: 12 }, call);
  const counts = Array.from(new Set(hosts), (host) => hosts.filter((one) => one === host).length);
  expect(counts).toEqual([5, 5, 2]);
  for (const host of hosts) expect(host).toMatch(/^page\d+\.localhost$/); // the service answers no other names

  for (const answer of answers) answer();
  await Promise.all(calls);
  void call();
  expect(hosts.at(-1)).toBe(hosts[0]);
});
