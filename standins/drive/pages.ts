/*
 * Finds what to show for an address: whole addresses are compared first, then the first folder,
 * then the name below `/disk`. Pages and pictures are built as strings on the spot or fetched from
 * helpers, and undefined means that nothing is there. Opening the index page also has an effect,
 * since it uses up a scanned code and signs its member in.
 */
import { renderSVG } from "uqr";
import { defaultAvatarPath } from "@/common/wire/account";
import { written, type Language } from "../languages";
import type { World } from "../world";
import { spaceIconCount } from "./config";
import { builtAsset, newDevicePage } from "./newDevices";
import { drawPortrait } from "./portraits";
import { cookiesOf } from "./sessions";
import { colours, drawThumbnail } from "./thumbnails";

export type Page = {
  readonly contentType: string;
  readonly content: string | Buffer;
  readonly cookies?: Readonly<Record<string, string>>;
  readonly headers?: Readonly<Record<string, string>>;
};

/**
 * One pass over the text, so the ampersands it inserts are not escaped again: "<" becomes "&#60;".
 */
export const escapeMarkup = (text: string): string => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * Places beyond the last colour start over from the first.
 */
const picture = (place: number, text: string): Page => ({
  contentType: "image/svg+xml",
  content:
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="8" fill="${colours[place % colours.length]}"/>` +
    `<text x="32" y="42" font-size="28" fill="#fff" text-anchor="middle">${escapeMarkup(text)}</text></svg>`,
});

const page = (title: string, text = ""): Page => ({
  contentType: "text/html; charset=utf-8",
  content: `<!doctype html><meta charset="utf-8"><title>${escapeMarkup(title)}</title><h1>${escapeMarkup(title)}</h1><p>${escapeMarkup(text)}</p>`,
});

const support = {
  title: written("帮助与反馈", "說明與意見回饋", "Help and feedback"),
  text: written(
    "这里是公司自己的帮助页面。示例公司没有提供内容。",
    "這裡是公司自己的說明頁面。範例公司沒有提供內容。",
    "A company puts its own help here. The sample company has none.",
  ),
};

/** What browsers and windows get from the server: pages to look at, avatars and icons. Nothing at any other address. */
export async function findPage(world: World, url: URL, language: Language): Promise<Page | undefined> {
  const { pathname, searchParams } = url;
  const { company } = world;
  // "/disk/avatar/12.svg" gives folder "disk", name "avatar" and file "12.svg"; the part before
  // the first slash is empty.
  const [, folder, name = "", file = ""] = pathname.split("/");
  if (pathname === "/webdisk/index")
    return { ...page(company.name), cookies: signInByScan(world, searchParams.get("scan") ?? "") };
  if (pathname === "/tollan/config/json") return { contentType: "application/json", content: "[]" };
  if (pathname === "/cgi-bin/disk/s") {
    // An unknown code and a deleted entry look alike: the page then bears the company's name.
    const entry = company.entryOfCode(searchParams.get("k") ?? "");
    return page(entry && !entry.deletion ? entry.facts.name : company.name);
  }
  // Has to come before the next line, which drops everything outside `/disk`.
  if (folder === "assets") return builtAsset(name);
  if (folder !== "disk") return undefined;
  if (name === "online_kick") return newDevicePage(world, searchParams.get("code") ?? "");
  if (pathname === defaultAvatarPath) return picture(0, "");
  const id = file.replace(/\.svg$/, "");
  // `BigInt` throws on text that is no number, so other ids must not reach it.
  if (name === "avatar" && /^\d+$/.test(id)) {
    const member = company.member(BigInt(id));
    // The remainder is taken while `vid` is still a bigint, so even a huge one becomes an exact
    // number from 0 to 96: 1000 gives 30.
    return member && { contentType: "image/svg+xml", content: drawPortrait(Number(member.vid % 97n)) };
  }
  if (name === "thumbnail") {
    const entry = company.entry(decodeURIComponent(id));
    return entry && { contentType: "image/svg+xml", content: await drawThumbnail(entry.id) };
  }
  if (name === "invitation")
    return { contentType: "image/svg+xml", content: renderSVG(`${world.origin}/disk/mngpage?invitation=${id}`) };
  // An id that is no number becomes NaN, fails both comparisons and ends as undefined below.
  if (name === "spaceicon" && Number(id) >= 1 && Number(id) <= spaceIconCount) return picture(Number(id), "#");
  if (name === "feedback") return page(support.title[language], support.text[language]);
  return ["downloadapp", "mngpage"].includes(name) ? page(`${company.name} ${name}`) : undefined;
}

/** Who has scanned the code. The token lets them in again without another one. */
function signInByScan({ scans, sessions }: World, scan: string): Page["cookies"] {
  const member = scans.get(scan);
  // Removed on first use, so loading the page again with the same code signs nobody in. For an
  // unknown code the page comes without cookies.
  scans.delete(scan);
  return member && { ...cookiesOf(sessions.start(member)), nimbra_pwd: sessions.giveToken(member) };
}
