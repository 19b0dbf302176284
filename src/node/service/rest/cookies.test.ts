/*
 * Checks cookie handling on plain values, with no server: what is sent along with a form, which
 * kept values lead to a test server, and what a reply changes in the session.
 */
import { expect, test } from "vitest";
import { readSessionCookies, route, writeFormCookies, writeKeptCookies } from "./cookies";

const session = {
  vlUin: "1",
  nimbraUin: "1",
  vlSid: "s",
  vlSkey: "k",
  vlDataTicket: "t",
  vlHxticket: "h",
  vlUinPwd: "p",
  corpId: "7",
  vid: "1",
};
/**
 * Compared as whole text, so the order counts. `vlSkey` appears under two names, and `vlUinPwd`
 * not at all.
 */
const own = "nimbra_sid=s;nimbra_uin=1;nimbra_skey=k;vl_hxticket=h;nimbra_ticket=t;scrivo_skey=k";

const kept: Array<{ name: string; cookies: Record<string, string>; want: string }> = [
  { name: "a value of the shell's goes along", cookies: { language: "en" }, want: `language=en;${own}` },
  { name: "the session as it is now wins over the kept one", cookies: { nimbra_sid: "old" }, want: own },
  {
    name: "preferences and the token for later stay here",
    cookies: { client_x: "1", deviceId: "2", nimbra_pwd: "p" },
    want: own,
  },
  {
    name: "what can't stand in a header is left out",
    cookies: { a: "空间", b: "1\r\nX: 2", c: "1;nimbra_skey=z", "d d": "1" },
    want: own,
  },
];
test.each(kept)("$name", ({ cookies, want }) => expect(writeFormCookies(writeKeptCookies(cookies), session)).toBe(want));

const routes = [
  {
    name: "leads to the test server that is named",
    proxy: "10.0.0.1",
    want: { a: "1", tol_lan_proxy: "10.0.0.1", tol_lan_id: "9" },
  },
  { name: "goes the usual way when none is named", proxy: "", want: { a: "1" } },
];
test.each(routes)("a request $name", ({ proxy, want }) => {
  // The old pair has to go in both cases. With an empty proxy even the id 9 is dropped, and
  // `other` is never taken over.
  const kept = { a: "1", tol_lan_proxy: "old", tol_lan_id: "old" };
  const ofTestServer = Object.entries({ tol_lan_proxy: proxy, tol_lan_id: "9", other: "1" }).map(([name, value]) => ({
    name,
    value,
  }));
  expect(route(kept, ofTestServer)).toEqual(want);
});

test("a reply's cookies become session fields, others are left", () => {
  // Spaces around name and value are trimmed, a line without `=` is skipped, and of two
  // `nimbra_sid` lines the later one wins.
  const lines = ["nimbra_sid=abc=; Path=/; Secure", " nimbra_skey = k1 ", "other=x", "vl_hxticket", "nimbra_sid=later"];
  expect(readSessionCookies(lines)).toEqual({ vlSid: "later", vlSkey: "k1" });
});
