import { randomBytes } from "node:crypto";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes } from "@/common/wire/spaces";
import { Refusal } from "../company/company";
import type { Entry } from "../company/space";
import type { Language } from "../languages";
import { isGrown } from "../storage/content";
import type { World } from "../world";
import { drawDocument, hasPage } from "./documentPages";
import { memberEndpoint, type Endpoints } from "./endpoint";
import type { Page } from "./pages";

const previewFields = {
  func: "number",
  from: "number",
  vid: "id",
  corp_id: "id",
  force: "flag",
  engine: "number",
  file_id: "text",
  store_id: "text",
  share_code: "text",
  password: "text",
  thumbnail: "flag",
} as const;
const { from, vid, corp_id, file_id, store_id, share_code } = previewFields;

/** What stands between a file and its page. */
export type PreviewHabit = {
  /** So many times the server says that it is still at work. */
  readonly conversions?: number;
  readonly password?: string;
  /** Why it makes none at all. */
  readonly ret?: number;
};

/** How the server treats single files, and the addresses that it has given for them. */
export class Previews {
  readonly habits = new Map<string, PreviewHabit>();
  private readonly keys = new Map<string, { readonly world: World; readonly entry: Entry; readonly storeId: string }>();

  addressOf(world: World, entry: Entry, storeId: string): string {
    const key = randomBytes(16).toString("hex");
    this.keys.set(key, { world, entry, storeId });
    return `${viewFilePath}?key=${key}&r=${Date.now()}`;
  }

  find(key: string) {
    return this.keys.get(key);
  }
}

const viewFilePath = "/cgi-bin/disk/viewfile";
const mostBytes = 64 * 1024 ** 2;

/** Refuses what has no page, or has none yet. */
async function drawVersion(world: World, entry: Entry, storeId: string, password: string, language: Language): Promise<string> {
  const { company, previews, storage } = world;
  const { conversions = 0, password: wanted = "", ret } = previews.habits.get(entry.id) ?? {};
  if (ret !== undefined) throw new Refusal(ret, "no page is made of this file");
  if (conversions > 0) throw new Refusal(DriveResult.converting, "the page is being made");
  if (password !== wanted) throw new Refusal(DriveResult.needsPassword, "the file needs its password");
  const version = entry.findVersion(storeId);
  if (!version) throw new Refusal(DriveResult.noSuchFile, "no such version");
  const content = company.contentOf(version);
  const file = isGrown(content) ? undefined : await storage.read(content, mostBytes);
  return drawDocument(entry.facts.name, version.sizeBytes, file, language);
}

/**
 * Files as pages. `disk/preview` answers the page as `data`, which is empty for what has none. `disk/convert` answers the address of the
 * page as `url`; whoever has it needs no session.
 */
export function previewEndpoints(world: World): Endpoints {
  const { company, previews } = world;
  return {
    "disk/preview": memberEndpoint(
      previewFields,
      ({ file_id: id = "", store_id: storeId = "", password = "" }, member, language) => {
        const entry = company.entryFor(member, id, codes.kOperation_SpaceFilePreview);
        if (!hasPage(entry.facts.name)) return { data: "" };
        return drawVersion(world, entry, storeId, password, language).then((data) => ({ data }));
      },
    ),
    "disk/convert": memberEndpoint(
      { from, vid, corp_id, file_id, store_id, share_code },
      ({ file_id: id = "", store_id: storeId = "" }, member) => {
        const entry = company.entryFor(member, id, codes.kOperation_SpaceFilePreview);
        return hasPage(entry.facts.name) ? { url: previews.addressOf(world, entry, storeId) } : {};
      },
    ),
  };
}

/** The page, or a record that says why there is none. */
export async function viewFile(
  { previews }: World,
  { pathname, searchParams }: URL,
  language: Language,
): Promise<Page | undefined> {
  const key = searchParams.get("key") ?? "";
  const asked = pathname === viewFilePath ? previews.find(key) : undefined;
  if (!asked) return undefined;
  const { world, entry, storeId } = asked;
  try {
    return { contentType: "text/html; charset=utf-8", content: await drawVersion(world, entry, storeId, "", language) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const habit = previews.habits.get(entry.id);
    if (habit?.conversions) previews.habits.set(entry.id, { ...habit, conversions: habit.conversions - 1 });
    const head = { ret: error.ret, msg: error.message, cgi: "vldiskpreviewlogicsvr/viewfile" };
    const url = `${pathname}?key=${key}&r=${Date.now()}`;
    return { contentType: "application/json; charset=utf-8", content: JSON.stringify({ head, body: { url } }) };
  }
}
