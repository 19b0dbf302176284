/*
 * Checks the boards service against a stubbed `post`, so no board server is needed: `create` turns
 * one answer function into the reply to each request. The picture tests work on real files below
 * one temporary folder, which stands in as `userData` and goes after the last test. Looking up a
 * host is tried by itself, with a `read` that plays both servers it asks.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import type { RequestOptions } from "@/node/model/logic_model/endpoint";
import { createBlackboardManager } from "@/node/service/blackboard/createBlackboardManager";
import { HostLookup } from "@/node/service/blackboard/HostLookup";
import type { SignIn } from "@/node/service/login/SignIn";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

const folder = mkdtempSync(join(tmpdir(), "nb-boards-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Twelve bytes are enough here: `getImageExif` below has to tell the type from them.
 */
const png = Buffer.from("89504e470d0a1a0a0000000d", "hex");
const file = (name: string, content: Buffer | string): string => {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
};

type Answer = (path: string, record: object, options?: RequestOptions) => unknown;

/**
 * The default reply has a `head` but no body. That head is what makes a call succeed; without it
 * the call fails.
 */
function create(answer: Answer = () => ({ head: { ret: 0 } }), isRenewed = true) {
  const post = async (path: string, record: object, _transform: undefined, options?: RequestOptions) =>
    answer(path, record, options);
  const signIn = { rest: { post } };
  return createBlackboardManager(
    Object.assign(signIn, { nimbraUin: "7", signal: new AbortController().signal }) as unknown as SignIn,
    {
      userData: folder,
      road: new HttpRoad(new Proxy(async () => ({}))),
      hashWorkers: new WorkerQueue(1),
      getServer: async () => ({ url: "https://drive.test", host: "drive.test", cacertPath: "" }),
      renewSession: async () => isRenewed,
    },
  );
}

test("a call is one request, and its answer the reply's body", async () => {
  const boards = create((path, record) => ({ head: { ret: 0 }, body: { path, record } }));
  // 9007199254740993 is 2^53 + 1: as a number it would become 9007199254740992, so ids have to
  // stay strings all the way.
  const of = { blackid: "9007199254740993", postid: "2" };
  expect(await boards.getBlackboardPostInfo(of)).toEqual({ path: "/blackboard/getblackboardpostinfo", record: of });
  // This path can't be made from the method's name like the others: it begins with /board, not
  // /blackboard.
  expect(await boards.batchGetShareUrlInfo({ share_urls: "a" })).toMatchObject({ path: "/board/batchgetshareurlinfo" });
});

test("a session that could not be renewed is no empty answer", async () => {
  // The post itself succeeds here, but its reply has no `head`, and that alone must make the call
  // fail.
  const boards = create(() => ({ silentFollowHalyxLoginSuccess: false }), false);
  await expect(boards.delBlackboard({ blackid: "1" })).rejects.toThrow("no reply");
  await expect(boards.login()).rejects.toThrow("can't be renewed");
});

test("when the connection breaks off, only what reads is asked again", async () => {
  const asked: string[] = [];
  const boards = create((path) => {
    asked.push(path);
    throw Object.assign(new Error("read ECONNRESET"), { code: "ECONNRESET" });
  });
  await expect(boards.getBBUserConfig()).rejects.toThrow("ECONNRESET");
  await expect(boards.followBlackboard({ blackid: "1" })).rejects.toThrow("ECONNRESET");
  // The read stands here twice, as its second failure is final. Following stands here once, since
  // the server may have done it before the connection broke.
  expect(asked).toEqual(["/blackboard/getbbuserconfig", "/blackboard/getbbuserconfig", "/blackboard/followblackboard"]);
});

const lookUps = [
  { name: "the name server's answer", answer: "10.0.0.7,600", want: "10.0.0.7" },
  { name: "an own address where it has no record", answer: "0.0.0.1", want: "10.0.0.1" },
  { name: "an own address where it fails", answer: undefined, want: "10.0.0.1" },
  { name: "nothing that is no address", answer: "evil.test/", want: undefined },
  { name: "nothing of an empty answer", answer: "", want: undefined },
];
test.each(lookUps)("a host is looked for at $name", async ({ answer, want }) => {
  const read = async (address: string) => {
    if (address === "https://names.test/a") return { status: 200, body: Buffer.from("10.0.0.9;x") };
    expect(address).toBe("http://10.0.0.9/d?dn=drive.test&ttl=1");
    if (answer === undefined) throw new Error("no network");
    return { status: 200, body: Buffer.from(answer) };
  };
  const lookup = new HostLookup({ read } as never, { nameServerAt: "https://names.test/a", addresses: ["10.0.0.1"] });
  expect(await lookup.find("drive.test")).toBe(want);
});

test("pages write pictures of posts to their own folders, and nowhere else", async () => {
  const boards = create();
  // Neither folder above the picture exists yet, so the write has to make them.
  const inside = join(folder, "bbpreview", "a1", "photo.png");
  await boards.writeFileBase64Str(inside, png.toString("base64"));
  expect(readFileSync(inside)).toEqual(png);
  // A way out through "..", a folder's bare name, a name that merely begins like an allowed one,
  // and a place above `userData`. They are put together as text because `join` would resolve the
  // ".." beforehand.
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
  // Grows the file to 10,485,761 bytes, one above 10 MiB, while it still begins like a picture.
  truncateSync(large, 10 * 2 ** 20 + 1);
  symlinkSync(file("id_key", "-----BEGIN"), join(folder, "link.png"));
  // /dev/zero never ends, so a read that waited for its end would hang.
  for (const other of [large, join(folder, "link.png"), folder, "/dev/zero"]) {
    await expect(boards.getBase64ByPath({ path: other })).rejects.toThrow(/picture|图片/);
    await expect(boards.uploadPic({ path: other })).rejects.toThrow(/picture|图片/);
  }
});
