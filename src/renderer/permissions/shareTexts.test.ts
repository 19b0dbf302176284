/*
 * Checks the texts that go with a share link: the addresses under which it can be reached and the
 * sentence on what it allows. The translator passed in returns its key, so the Chinese keys are
 * compared as they stand.
 */
import { expect, test } from "vitest";
import { addressesOf, describeLinkAuth } from "@/renderer/permissions/shareTexts";

const link = "https://drive.test/cgi-bin/disk/s?k=1";
const outside = { remote_address: "drive.example", remote_port: 443 };
/**
 * An address without a port is dropped, so the second case falls back to the link itself after a
 * space.
 */
const cases = [
  { name: "from outside and within", url: link, config: { ...outside, nimbra_enable_ssl: true, local_address: "10.0.0.1", local_port: "80" },
    want: "\n外网可访问: https://drive.example:443/cgi-bin/disk/s?k=1\n内网可访问: https://10.0.0.1:80/cgi-bin/disk/s?k=1" },
  { name: "no address is configured", url: link, config: { remote_address: "drive.example" }, want: ` ${link}` },
  { name: "a link of another form", url: "https://drive.test/x", config: outside, want: " https://drive.test/x" },
]; // prettier-ignore
test.each(cases)("a copied link leads somewhere: $name", ({ url, config, want }) =>
  expect(addressesOf(url, config, (text) => text)).toBe(want),
);

test("what a link allows is said in one sentence", () => {
  // Neither level is given, so both count as 1 and the sentence is looked up under "1 1".
  const open = { enable_corp_internal: true, enable_corp_external: true };
  expect(describeLinkAuth(open, false)).toBe("所有人收到链接都可下载");
  expect(describeLinkAuth({ enable_corp_internal: true, internal_auth: 2 }, true)).toBe(
    "企业内人员收到链接可编辑，企业外不可访问",
  );
  expect(describeLinkAuth({}, true)).toBe("仅指定人收到链接可访问");
});
