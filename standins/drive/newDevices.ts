/*
 * Lets the owner of an account see a new sign-in and end it. Noting a sign-in stores it in
 * `newDevices` under a random code and gives the address of a page; the page is filled with the
 * facts of that sign-in, and the kick request brings the code back. The scripts and styles that
 * the page loads come from the same built folder.
 */
import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { entryFile } from "@/common/entryFile";
import { Refusal, type Member } from "../company/company";
import { uinOf } from "../company/directory";
import type { World } from "../world";
import { openEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood } from "./form";
import type { Page } from "./pages";

/** A sign-in that its account's owner has been told of. */
export type NewDevice = { readonly member: Member; readonly atMs: number; isSignedOut: boolean };

/** Where the owner reads of it. */
export function noteNewDevice({ newDevices, origin }: World, member: Member): string {
  const code = randomBytes(16).toString("hex");
  newDevices.set(code, { member, atMs: Date.now(), isSignedOut: false });
  return `${origin}/disk/online_kick?code=${code}`;
}

/**
 * The slash at the end matters: without it, addresses resolved against this one would replace
 * `pages` instead of going below it.
 */
const builtPages = new URL("../pages/", entryFile("_"));
/** Of a script that stands in the page. */
const literal = (text: string): string => JSON.stringify(text).replaceAll("<", "\\u003c");

export async function newDevicePage({ newDevices }: World, code: string): Promise<Page | undefined> {
  const device = newDevices.get(code);
  if (!device) return undefined;
  const facts: Readonly<Record<string, string>> = {
    location: "上海",
    system: "Linux",
    time: String(Math.floor(device.atMs / 1000)),
    type: "扫码登录",
    device: `${device.member.name} </script><b>PC`,
    status: device.isSignedOut ? "1" : "0",
    uin: String(uinOf(device.member)),
    kick_code: code,
  };
  // The pattern takes in the quotes around a placeholder, because `literal` brings its own.
  // `literal` also rewrites "<", so the `</script>` in the device name cannot end the script
  // early. Being a function, the replacement leaves a "$" in a member's name as it is.
  const page = await readFile(new URL("pages/online_kick/online_kick.html", builtPages), "utf8");
  const content = page.replace(/"\{\{(\w+)\}\}"/g, (_all, name: string) => literal(facts[name] ?? ""));
  return { contentType: "text/html; charset=utf-8", content };
}

const types: Readonly<Record<string, string>> = { js: "text/javascript", css: "text/css" };

/** What that page is made of. */
export async function builtAsset(name: string): Promise<Page | undefined> {
  // Neither a slash nor a second dot gets through, so the name stays within `assets`: "app.js"
  // gives "js", while "../app.js" gives no kind and so no page.
  const [, kind = ""] = /^[\w-]+\.(js|css)$/.exec(name) ?? [];
  return kind ? { contentType: types[kind] ?? "", content: await readFile(new URL(`assets/${name}`, builtPages)) } : undefined;
}

export const newDeviceEndpoints = ({ newDevices, sessions }: World): Endpoints => ({
  "/disk/kick": openEndpoint({ func: "number", uin: "id", kick_code: "text" }, ({ func, uin, kick_code: code = "" }) => {
    const device = newDevices.get(code);
    // A code signs out once. An unknown code, a used one and one of another account all get the
    // same refusal.
    if (func !== 2 || !device || device.isSignedOut || uinOf(device.member) !== uin)
      throw new Refusal(notUnderstood, "the code signs out no device");
    // The page shows status "1" from now on.
    device.isSignedOut = true;
    sessions.end(device.member);
    return { body: {} };
  }),
});
