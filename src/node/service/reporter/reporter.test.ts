import { randomUUID } from "node:crypto";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import type { InvokeShell } from "@/node/lib/invoke";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { copyStore } from "@/node/service/reporter/copyStore";
import { LoggerUploaderServer } from "@/node/service/reporter/LoggerUploaderServer";
import { ProcessCrashReporter } from "@/node/service/reporter/ProcessCrashReporter";
import { type ReportFile, ReportFileUploader } from "@/node/service/reporter/ReportFileUploader";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "reporter-"));
  return () => rm(folder, { recursive: true });
});

test("a new dump is counted once; those of an earlier installation, and other files, never", async () => {
  const userData = join(folder, "profile");
  const dumps = join(userData, "Nimbra Crashes", "reports");
  await mkdir(dumps, { recursive: true });
  const events = vi.fn();
  lumiq.setReport(events);
  const moniter = vi.fn();
  const upload = vi.fn();
  const stored = new Map<string, unknown>([["dmpFileVersionInstallTime", Date.now() + 60_000]]);
  const preference = { get: async (key: string) => stored.get(key) } as Preference;
  const invokeShell = (async () => userData) as unknown as InvokeShell;
  const crashes = new ProcessCrashReporter(invokeShell, preference, { moniter }, { upload });

  for (const name of ["a.dmp", "b.DMP", "c.dmp.txt"]) await writeFile(join(dumps, name), "");
  await crashes.reportCrash();
  expect(moniter).not.toHaveBeenCalled();
  stored.set("dmpFileVersionInstallTime", Date.now() - 60_000);
  await crashes.reportCrash();
  await crashes.reportCrash();
  expect(events.mock.calls).toEqual([["found_crash_dump", { filename: "a.dmp" }]]);
  expect(moniter.mock.calls).toEqual([[{ sublogid: 4 }, { biz: "performance" }]]);
  upload.mockClear();
  await crashes.reportCrash(true);
  expect(upload.mock.calls).toEqual([[join(dumps, "a.dmp")]]);
});

test("the newest days of the log go out, newest first and without secrets; without a log the upload fails", async () => {
  const sent: Array<[ReportFile, string | undefined]> = [];
  const send = async (file: ReportFile, url?: string): Promise<void> => void sent.push([file, url]);
  const logs = new LoggerUploaderServer({ logFolders: [join(folder, "none"), folder], copyStore: vi.fn() }, { send });
  await expect(logs.upload()).rejects.toThrow("no log");
  const names = ["vaultry.20240229.log", "vaultry.20240301.1.log", "vaultry.20240301.log", "vaultry.20240301.2.log"];
  for (const name of [...names, "other.20240302.log"]) await writeFile(join(folder, name), `${name}\nskey=0123456789abcdef 空`);
  await logs.upload("http://elsewhere/", 1);
  expect(sent.map(([{ name }]) => name)).toEqual([names[2], names[3], names[1]]);
  expect(gunzipSync(sent[0]?.[0].zipped ?? "").toString()).toBe(`${names[2]}\nskey=*** 空`);
  expect(sent[0]?.[1]).toBe("http://elsewhere/");
});

test("a store leaves without what opens files and documents", async () => {
  const store = await new UserSQLiteOpenHelper(join(folder, "own.sqlite"), async () => {}).open();
  onTestFinished(() => store.close());
  const keys = { encry_key: randomUUID(), share_code: randomUUID(), uploadFileKey: randomUUID() };
  const shareUrl = `https://drive/join/${randomUUID()}`;
  await store.insertEntity("File", Object.assign(new FileItem(), { name: "kept name", ...keys }));
  await store.insertEntity("Room", Object.assign(new RoomItem(), { shareUrl }));
  await copyStore(store, join(folder, "copy.sqlite"));
  const copy = await readFile(join(folder, "copy.sqlite"), "latin1");
  const found = ["kept name", shareUrl, ...Object.values(keys)].filter((text) => copy.includes(text));
  expect(found).toEqual(["kept name"]);
});

test.each([
  { given: undefined, path: "feedback/upload?func=5&product_id=1&function_id=1&problem_id=1" },
  { given: "https://drive:8443/cgi-bin/disk/upload?a=1", path: "disk/upload?a=1" },
])("a file for $given goes through the drive service's client, which alone has the session", async ({ given, path }) => {
  const post = vi.fn(async () => ({ body: {} }));
  const rest = { post, getAdminServerConfigBashUrl: async () => "https://drive:8443" };
  const account = { session: { corpId: "9007199254740993", vid: "" } } as never;
  const uploader = new ReportFileUploader(rest, account, { read: () => Promise.reject(new Error("sent elsewhere")) });
  await uploader.send({ name: "a", zipped: Buffer.from("x"), deviceInfo: "" }, given);
  const form = { file_name: "a", file_content: "eA==", base: expect.objectContaining({ corpid: 9007199254740993n, vid: 0n }) };
  expect(post).toHaveBeenCalledWith(path, form, undefined, expect.anything());
});
