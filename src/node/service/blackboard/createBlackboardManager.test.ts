import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import { createBlackboardManager } from "@/node/service/blackboard/createBlackboardManager";
import type { SignIn } from "@/node/service/login/SignIn";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

const folder = mkdtempSync(join(tmpdir(), "nb-boards-"));
afterAll(() => rmSync(folder, { recursive: true }));

const png = Buffer.from("89504e470d0a1a0a0000000d", "hex");
const file = (name: string, content: Buffer | string): string => {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
};

function create(answer: (path: string, record: object) => unknown = () => ({ head: { ret: 0 } }), isRenewed = true) {
  const signIn = { rest: { post: async (path: string, record: object) => answer(path, record) } };
  return createBlackboardManager(
    Object.assign(signIn, { nimbraUin: "7", signal: new AbortController().signal }) as unknown as SignIn,
    {
      userData: folder,
      road: new HttpRoad(new Proxy(async () => ({}))),
      hashWorkers: new WorkerQueue(1),
      renewSession: async () => isRenewed,
    },
  );
}

test("a call is one request, and its answer the reply's body", async () => {
  const boards = create((path, record) => ({ head: { ret: 0 }, body: { path, record } }));
  const of = { blackid: "9007199254740993", postid: "2" };
  expect(await boards.getBlackboardPostInfo(of)).toEqual({ path: "/blackboard/getblackboardpostinfo", record: of });
  expect(await boards.batchGetShareUrlInfo({ share_urls: "a" })).toMatchObject({ path: "/board/batchgetshareurlinfo" });
});

test("a session that could not be renewed is no empty answer", async () => {
  const boards = create(() => ({ silentFollowHalyxLoginSuccess: false }), false);
  await expect(boards.delBlackboard({ blackid: "1" })).rejects.toThrow("no reply");
  await expect(boards.login()).rejects.toThrow("can't be renewed");
});

test("pages write pictures of posts to their own folders, and nowhere else", async () => {
  const boards = create();
  const inside = join(folder, "bbpreview", "a1", "photo.png");
  await boards.writeFileBase64Str(inside, png.toString("base64"));
  expect(readFileSync(inside)).toEqual(png);
  for (const path of ["bbpreview/../escaped.png", "tempimg", "bbpreviews/x.png", "../x.png"])
    await expect(boards.writeFileBase64Str(`${folder}/${path}`, "")).rejects.toThrow("nowhere else");
  expect(existsSync(join(folder, "escaped.png"))).toBe(false);
});

test("pages read pictures, and no other file", async () => {
  const boards = create();
  const path = file("photo.png", png);
  expect(await boards.getBase64ByPath({ path })).toBe(png.toString("base64"));
  expect(await boards.getImageExif({ path })).toEqual({ fileType: "png" });
  const large = file("large.png", png);
  truncateSync(large, 10 * 2 ** 20 + 1);
  symlinkSync(file("id_key", "-----BEGIN"), join(folder, "link.png"));
  for (const other of [large, join(folder, "link.png"), folder, "/dev/zero"]) {
    await expect(boards.getBase64ByPath({ path: other })).rejects.toThrow(/picture/);
    await expect(boards.uploadPic({ path: other })).rejects.toThrow(/picture/);
  }
});
