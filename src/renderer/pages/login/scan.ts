import { parseWithTextIds } from "@/common/bigIntSafeJson";

type Reply = {
  readonly head?: { readonly ret?: number | string; readonly msg?: string };
  readonly body?: Readonly<Record<"corp_id" | "vid" | "vluin", string | number>> & { readonly is_open?: boolean };
};

export type Scan =
  | {
      /** "hx": Halyx' phone app signs in to one company. "tk": the account may have several. */
      readonly scanSource: "hx" | "tk";
      readonly corpId: string;
      readonly vid: string;
      readonly isOpen: boolean;
      readonly uin: string;
    }
  /** As the server says them, "" where it says nothing. */
  | { readonly errcode: string; readonly errmsg: string };

const textOf = (value: string | number | undefined): string => String(value ?? "");

/** What a scan has led to, from the address on the drive server where the page ends. */
export function readScan(address: string): Scan {
  const { head, body } = readReply(new URL(address).searchParams.get("rsp_data") ?? "");
  if (textOf(head?.ret) !== "0") return { errcode: textOf(head?.ret), errmsg: textOf(head?.msg) };
  const corpId = textOf(body?.corp_id);
  return {
    scanSource: corpId ? "hx" : "tk",
    corpId,
    vid: textOf(body?.vid),
    isOpen: body?.is_open !== false,
    uin: textOf(body?.vluin),
  };
}

/** Nobody logs what can't be read: it belongs to a sign-in. */
function readReply(text: string): Reply {
  try {
    return (parseWithTextIds(text) ?? {}) as Reply;
  } catch {
    return {};
  }
}

type Cookie = { readonly name: string; readonly value: string };

/** As `LoginManager.setCookie` takes them. */
export const cookieText = (cookies: readonly Cookie[], { scanSource, uin }: Extract<Scan, { uin: string }>): string =>
  [...cookies, { name: "loginSource", value: scanSource }, { name: "vl_uin", value: uin }]
    .filter(({ name, value }) => name && value)
    .map(({ name, value }) => `${name}=${value};`)
    .join("");
