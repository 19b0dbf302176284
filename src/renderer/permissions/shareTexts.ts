import type { AdminServerConfig } from "@/common/contract/mainService";
import type { LinkAuth } from "@/common/contract/rights";

/** By the levels of colleagues and of others, -1 for those whom the link does not let in; to be translated. */
const ofFiles: Readonly<Record<string, string>> = {
  "1 1": "所有人收到链接都可下载",
  "4 4": "非指定人收到链接仅可预览",
  "-1 -1": "仅指定人收到链接可访问",
  "1 4": "企业内人员收到链接可下载，企业外可预览",
  "1 -1": "企业内人员收到链接可下载，企业外不可访问",
  "4 1": "企业内人员收到链接可预览，企业外可下载",
  "4 -1": "企业内人员收到链接可预览，企业外不可访问",
  "-1 1": "企业内人员收到链接不可访问，企业外可下载",
  "-1 4": "企业内人员收到链接不可访问，企业外可预览",
};
const ofDocuments: Readonly<Record<string, string>> = {
  "2 2": "所有人收到链接都可编辑",
  "1 1": "非指定人收到链接仅可浏览",
  "-1 -1": "仅指定人收到链接可访问",
  "2 1": "企业内人员收到链接可编辑，企业外可浏览",
  "2 -1": "企业内人员收到链接可编辑，企业外不可访问",
  "1 2": "企业内人员收到链接可浏览，企业外可编辑",
  "1 -1": "企业内人员收到链接可浏览，企业外不可访问",
  "-1 2": "企业内人员收到链接不可访问，企业外可编辑",
  "-1 1": "企业内人员收到链接不可访问，企业外可浏览",
};

/** What somebody may do who has the link. */
export function describeLinkAuth(auth: LinkAuth, isDocument: boolean): string {
  const { enable_corp_internal, internal_auth = 1, enable_corp_external, external_auth = 1 } = auth;
  const levels = `${enable_corp_internal ? internal_auth : -1} ${enable_corp_external ? external_auth : -1}`;
  return (isDocument ? ofDocuments : ofFiles)[levels] ?? "";
}

type Translate = (key: string) => string;

/** The addresses under which the link can be reached, a line each; its own where the company has named none. */
export function addressesOf(shareUrl: string, config: Partial<AdminServerConfig>, translate: Translate): string {
  const start = ["cgi-bin/disk/s?k=", "cgi-bin/doc/"].map((path) => shareUrl.indexOf(path)).find((at) => at > 0);
  const protocol = config.nimbra_enable_ssl ? "https" : "http";
  const places = [
    { name: "外网可访问", address: config.remote_address, port: config.remote_port },
    { name: "内网可访问", address: config.local_address, port: config.local_port },
  ].filter(({ address, port }) => address && port);
  if (start === undefined || places.length === 0) return ` ${shareUrl}`;
  const path = shareUrl.slice(start);
  return places.map(({ name, address, port }) => `\n${translate(name)}: ${protocol}://${address}:${port}/${path}`).join("");
}
