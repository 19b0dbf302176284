import { expect, test } from "vitest";
import { readSystemProxies } from "@/main/lib/readSystemProxies";

test("the system's proxies are shown without their passwords", () => {
  const environment = { http_proxy: "", HTTP_PROXY: "http://me:secret@10.0.0.1:3128", https_proxy: "http://10.0.0.1:3128" };
  expect(readSystemProxies(environment)).toEqual({ http: "http://me:***@10.0.0.1:3128", https: "http://10.0.0.1:3128" });
});
