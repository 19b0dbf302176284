import { expect, test } from "vitest";
import { cookieText, readScan } from "@/renderer/pages/login/scan";

const address = (reply: string): string => `https://drive.test/webdisk/index?rsp_data=${encodeURIComponent(reply)}&scan=1`;
const failed = { errcode: "", errmsg: "" };

const scans = [
  {
    name: "Halyx' app, with every digit of its ids",
    reply: '{"head":{"ret":"0"},"body":{"corp_id":4086383725694140986,"vid":4996241986743177623,"vluin":12}}',
    want: { scanSource: "hx", corpId: "4086383725694140986", vid: "4996241986743177623", isOpen: true, uin: "12" },
  },
  {
    name: "an account without a company yet",
    reply: '{"head":{"ret":0},"body":{"vluin":12,"is_open":false}}',
    want: { scanSource: "tk", corpId: "", vid: "", isOpen: false, uin: "12" },
  },
  { name: "a refusal", reply: '{"head":{"ret":-7,"msg":"a & b"}}', want: { errcode: "-7", errmsg: "a & b" } },
  { name: "no reply", reply: "", want: failed },
  { name: "half a reply", reply: '{"head":{"ret":0', want: failed },
  { name: "nothing in it", reply: "null", want: failed },
];
test.each(scans)("a scan: $name", ({ reply, want }) => expect(readScan(address(reply))).toEqual(want));

test("the session's text leaves out cookies that are empty", () => {
  const cookies = [
    { name: "nimbra_sid", value: "a" },
    { name: "gone", value: "" },
  ];
  const scan = { scanSource: "tk", corpId: "", vid: "", isOpen: true, uin: "12" } as const;
  expect(cookieText(cookies, scan)).toBe("nimbra_sid=a;loginSource=tk;vl_uin=12;");
});
