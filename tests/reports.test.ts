import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { Sealer } from "@/common/node/sealer";
import type { ClientReport } from "@/common/wire/reports";
import type { SeenRequest } from "../standins/journal";
import { invokeFrom, leftProcesses, startForTest } from "./nimbra";

const proxy = { isSet: true, type: 1, ip: "proxy.company.example", port: 8080, account: "company", password: "pR0xy-word" };

/** What the program keeps sealed of the session: its keys, tickets and the token for the next sign-in. */
async function readSession(profile: string): Promise<readonly string[]> {
  const kept = Object.values(JSON.parse(await readFile(join(profile, "main_pref.json"), "utf8")) as Record<string, unknown>);
  const sealer = new Sealer(profile);
  // Values that are not sealed are dropped, so after a sign-out the list is empty although the
  // file still exists.
  return kept.flatMap((value) => (typeof value === "string" && value.startsWith("sealed:") ? sealer.unseal(value) : []));
}

/** The program's files that have one of the texts in them, written with one or two bytes a sign. */
async function filesWith(texts: readonly string[], profile: string): Promise<readonly string[]> {
  const files = (await readdir(profile, { recursive: true, withFileTypes: true })).filter((file) => file.isFile());
  const all = files.map(({ parentPath, name }) => join(parentPath, name));
  const paths = all.filter((path) => !path.startsWith(join(profile, "standins"))); // servers know their sessions
  // Latin-1 turns each byte into one character, so binary files can be searched without loss.
  const contents = await Promise.all(paths.map((path) => readFile(path, "latin1").catch(() => ""))); // it may be gone by now
  // Without the zero bytes, "a\0b\0" reads "ab", which finds ASCII text stored as UTF-16 too. An
  // empty text would match every file, so none may be passed.
  return paths.filter((_, n) => texts.some((text) => contents[n]?.replaceAll("\0", "").includes(text)));
}

test("reports arrive where they belong; no secret goes with them, or lies open on the disk", async (context) => {
  const { control, mainWindow, profile } = await startForTest(context);
  await mainWindow.locator("#commonSpaceItem0").waitFor();
  await control.changeHalyx({ proxy });
  await control.sendFromHalyx("halyx_didLogin", {});
  const { password } = proxy;
  // The program must really hold the password before the search for it means anything.
  await expect.poll(() => invokeFrom(mainWindow, "ProxySettingManager.get")).toMatchObject({ body: { password } });
  /** Waits for the first report of that kind that has the text in it. */
  const arrival = async (peer: "drive" | "reports", name: string, text: string): Promise<unknown> => {
    const find = async () =>
      (await control.requests({ peer, name })).find(({ sent, answer }) => {
        // Counts only requests that were answered with success. The text is compared with the JSON
        // form of what was sent, so quotes in it must be written as they stand there.
        return /^(?:0|status 200)$/.test(answer) && JSON.stringify(sent).includes(text);
      });
    await expect.poll(find, { message: `${name} with ${text}` }).toBeDefined();
    // The poll gives no value back, so the request is looked up again.
    return (await find())?.sent;
  };
  await arrival("drive", "disk/reportadminlog", '"log_type":"3"');
  for (const kind of ["main", "node"]) {
    // The items are JSON inside a string, so their quotes appear escaped: for main the searched
    // text is \"main\ with its backslashes.
    const { items } = (await arrival("drive", "disk/clientreport", `\\"${kind}\\`)) as { items: string };
    const records = (JSON.parse(items) as ClientReport[]).map(({ record }) => record);
    expect(records).toContainEqual(expect.objectContaining({ itemname: "memory_rss" }));
  }

  await invokeFrom(mainWindow, "LoginManager.reportLoginInfoToLumiq", "nimbra_login_c", {}, true);
  await arrival("reports", "usage", "nimbra_login_c");
  expect(await invokeFrom(mainWindow, "LoggerUploaderServer.upload")).toMatchObject({ head: { ret: 0 } });
  await arrival("drive", "disk/upload", "vaultry.");

  // Thrown from a timer, the error stays uncaught in the page instead of rejecting this call. The
  // report must arrive with the value after skey= replaced by ***.
  await mainWindow.evaluate("setTimeout(() => { throw new Error('broken, skey=0123456789abcdef'); })");
  expect(await arrival("reports", "fault", "broken, skey=***")).toMatchObject({ project: "1834" });
  const devTools = await mainWindow.context().newCDPSession(mainWindow);
  // The crashing page may never answer, so nothing waits for this call. The main window can't be
  // used from here on.
  devTools.send("Page.crash").catch(() => {});
  expect(await arrival("reports", "crash", "nimbra")).toMatchObject({ processType: "render" });

  const requests = await control.requests();
  const uploads = requests.filter(({ name }) => name === "disk/upload").map(({ sent }) => sent as { file_content: string });
  // The logs are sent as gzip in base64; a search in the packed form would find nothing and prove
  // nothing.
  const logs = uploads.map(({ file_content: content }) => gunzipSync(Buffer.from(content, "base64")).toString());
  const reports = requests.filter(({ peer, name }) => peer === "reports" || name === "disk/clientreport");
  // The drive server may get cookies with its client reports, the reports server may not. A
  // refusal counts at either.
  const isUnsound = ({ refusal, peer, cookies: sent }: SeenRequest) => refusal !== "" || (peer === "reports" && sent["cookie"]);
  expect(reports.filter(isUnsound)).toEqual([]);
  const secrets = [...(await readSession(profile)), password];
  // Five sealed values and the proxy password. A fixed number keeps the searches below from
  // passing because too little was read.
  expect(secrets).toHaveLength(6);
  // Ties the unsealed values to the session in use: one of them is the very cookie that the drive
  // server received.
  expect(secrets).toContain(requests.find(({ name }) => name === "disk/spacemgr")?.cookies["nimbra_skey"]);
  const left = logs.join() + JSON.stringify(reports.map(({ sent }) => sent));
  expect(secrets.filter((secret) => left.includes(secret))).toEqual([]);
  expect(await filesWith(secrets, profile)).toEqual([]);

  await control.sendFromHalyx("halyx_didLogout", { data: { logout: true } });
  expect(await leftProcesses(profile)).toEqual([]);
  expect(await readSession(profile)).toEqual([]);
  // The old secrets are still in memory here, so this finds copies that the sign-out has left on
  // the disk.
  expect(await filesWith(secrets, profile)).toEqual([]);
});
