/*
 * Tests the `Api` of a page whose local service is replaced by a function in the test. That
 * function gets the method's name and its arguments, so a test can record the calls, delay them,
 * fail them or echo them. What is checked is the order of the questions, what callers get back,
 * and which failures the member sees.
 */
import { expect, test } from "vitest";
import { createPreloadAdapter } from "@/renderer/platform/PreloadAdapter";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Renders nothing, since only the page's platform and store matter here; what `service` returns or
 * throws is the outcome of a call.
 */
const page = (service: (method: string, args: readonly unknown[]) => unknown) =>
  openTestPage({ render: () => null }, { service });
const toasts = (): readonly string[] =>
  [...document.querySelectorAll("[role=status],[role=alert]")].map((note) => note.textContent ?? "");

test("a member hears of a failure that has a text of its own, and the caller gets it too", async () => {
  const { platform, store } = await page((method) => {
    // Two codes tell the cases apart: -9003 has a text for the member, -1 has none.
    throw method.endsWith("createDirectory") ? -9003 : -1;
  });
  const { Api } = platform;
  const folder = { name: "a", corpId: "1", spaceId: "s", id: "d" };
  await expect(Api.getConfig()).rejects.toMatchObject({ code: -1 });
  store.commit("status_update", { onLine: false });
  await expect(Api.createDirectory(folder)).rejects.toMatchObject({ code: -9003 });
  // Covers both failures so far: the one without a text, and the one with a text that came while
  // the page was offline.
  expect(toasts().join("")).toBe("");
  store.commit("status_update", { onLine: true });
  await expect(Api.createDirectory(folder)).rejects.toMatchObject({ code: -9003 });
  expect(toasts().join("")).toContain("操作失败，企业容量已满");
});

test("opening another folder ends the listing of the one before, which asks nothing more", async () => {
  const asked: unknown[] = [];
  const { platform } = await page(async (_method, [, folder, isLocal]) => {
    asked.push([folder, isLocal]);
    // The delay keeps the first listing under way when the second one starts.
    await new Promise((resolve) => setTimeout(resolve, 5));
    return { dirId: folder };
  });
  const heard: unknown[] = [];
  const list = (fatherId: string) =>
    platform.Api.listFileInDirByOrderType(
      { spaceId: "s", fatherId },
      (answer, isLocal) => void heard.push([answer?.dirId, isLocal]),
    );
  const [first, second] = await Promise.all([list("a"), list("b")]);
  // The listing that was ended resolves with undefined; it does not reject.
  expect([first, second?.dirId]).toEqual([undefined, "b"]);
  // Stored files are told first, with true, then the server's, with undefined as the flag.
  expect(heard).toEqual([
    ["b", true],
    ["b", undefined],
  ]);
  // `a` had already asked for what is stored when `b` took over, so only its question to the
  // server is absent.
  expect(asked).toEqual([
    ["a", true],
    ["b", true],
    ["b", false],
  ]);
});

test("a folder that is about to be opened is asked for once, and another one, or a failure, takes nothing from it", async () => {
  const asked: unknown[] = [];
  let isBroken = false;
  const { Api } = (
    await page((_method, [, folder, isLocal]) => {
      asked.push(`${folder as string} ${isLocal ? "stored" : "server"}`);
      if (isBroken) throw new Error("no store");
      return { dirId: folder };
    })
  ).platform;
  const open = async (fatherId: string) => (await Api.listFileInDirByOrderType({ spaceId: "s", fatherId }))?.dirId;
  await Api.expectFolder({ spaceId: "s", fatherId: "a" });
  expect([await open("a"), await open("a")]).toEqual(["a", "a"]);
  await Api.expectFolder({ spaceId: "s", fatherId: "a" });
  expect(await open("b")).toBe("b");
  isBroken = true;
  await Api.expectFolder({ spaceId: "s", fatherId: "c" });
  // The question must go out while the service still throws; resetting `isBroken` sooner could let
  // it succeed.
  await expect.poll(() => asked.at(-1)).toBe("c stored");
  isBroken = false;
  expect(await open("c")).toBe("c");
  const [a, b, c] = ["a", "b", "c"].map((id) => [`${id} stored`, `${id} server`]);
  // The first pair of `a` serves the expected folder and its first opening together, the second
  // pair the second opening, so an expected answer is used once. Later `a` is expected but `b` is
  // opened, which leaves a lone "a stored". The failed question for `c` is not reused either:
  // opening it asks for both again.
  expect(asked).toEqual([...a!, ...a!, "a stored", ...b!, "c stored", ...c!]);
});

test("what fits no function of the service does not compile", async () => {
  const { Api } = (await page(() => undefined)).platform;
  // These functions are never run. The compiler does the checking, as an expect-error line with no
  // error beneath it is itself an error.
  const wrong = [
    // @ts-expect-error: a name is missing
    () => Api.createDirectory({ name: "a", corpId: "1", spaceId: "s" }),
    // @ts-expect-error: one file is no list
    () => Api.copyFile({ id: "f", corpId: "1", destId: "d", spaceId: "s" }),
    // @ts-expect-error: two services have a function of that name
    () => Api.getList({}),
  ];
  expect(wrong).toHaveLength(3);
});

test("records become arguments in their order", async () => {
  const calls: unknown[] = [];
  const { platform } = await page((method, args) => void calls.push([method, ...args]));
  const { Api } = platform;
  // Drops what the page asked while it was being opened.
  calls.length = 0;
  await Api.copyFile({ id: ["f"], corpId: "1", destId: "d", spaceId: "s" });
  await Api.deleteDirectoryOrFile({ fileItemIds: [4], corpId: "1" });
  await Api.deleteDirectoryOrFile({ fileItemIds: [4], corpId: "1", sync: true });
  await Api.sort({ parentId: "d", sortKey: "open_time", sortType: "down" });
  // `sync` picks another service for the same deletion and is not passed on. The sort key picks
  // the function, and "down" becomes false.
  expect(calls).toEqual([
    ["FileOperationManager.copy", ["f"], "1", "d", "s"],
    ["FileOperationManager.delete", [4], "1"],
    ["FileOperator.delete", [4], "1"],
    ["FileLocalManager.listFilesByParentIdOrderByOpenTime", "d", false],
  ]);
});

test("colleagues come from Halyx, by name, with pictures that the member's machine can reach", async () => {
  const result = [
    { userId: "2", name: "张三", iconurl: "http://halyx-local.nimbra.example/a.png" },
    { userId: "1", name: "李四", iconurl: "" },
  ];
  const persons = [{ vid: "2", name: "张三", imageUrl: "http://halyx-local.nimbra.example/a.png" }];
  // One reply holds both lists: the member list is read from `result`, the search from `persons`,
  // where `imageUrl` has to become `iconurl`.
  const shell = { answers: { nimbra_message: async () => ({ result, persons }) } };
  const service = (method: string) => (method.endsWith("BashUrl") ? "https://drive:8443" : undefined);
  const { platform } = await openTestPage({ render: () => null }, { shell, service });
  // The reply has these two the other way round. 李 (li) precedes 张 (zhang) by pinyin, whereas a
  // plain comparison of the characters would put 张 first. Scheme, host and port of a picture are
  // replaced and its path is kept.
  expect(await platform.Api.getMemberInfoList({ type: 1, list: ["1", "2"] })).toMatchObject([
    { userId: "1", iconurl: "" },
    { userId: "2", iconurl: "https://drive:8443/a.png" },
  ]);
  expect(await platform.Api.searchUsers({ searchContent: "张" })).toMatchObject([{ iconurl: "https://drive:8443/a.png" }]);
});

/**
 * Parts are compared as numbers from the left: 3.0.10 passes because 10 is more than 2, though as
 * text it would sort lower, and 3.0.1.9999 fails at its third part whatever follows.
 */
const versions = [
  ["3.0.2", true],
  ["3.0.2.1", true],
  ["3.0.10", true],
  ["4", true],
  ["3.0.1.9999", false],
  ["", false],
] as const;
test.each(versions)("Halyx %s can keep members from being chosen: %s", async (version, want) => {
  const shell = { modules: { ThirdPartyAppChecker: { getHalyxVersion: async () => version } } };
  const { platform } = await openTestPage({ render: () => null }, { shell });
  expect(await platform.Api.isSelectContactSupportDisabledUserIds()).toBe(want);
});

test("a newer question for a folder's path ends the older one; the company's settings outlast a change of space", async () => {
  // Echoes the first argument, so each answer shows which question it belongs to.
  const { platform } = await page(async (_method, [asked]) => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    return asked;
  });
  const { Api, invoke } = platform;
  expect(await Promise.all([Api.getAllParentSegments("a"), Api.getAllParentSegments("b")])).toEqual([undefined, "b"]);
  const setting = createPreloadAdapter(platform).getCorpSetting(true);
  // Called while the setting is still on its way, which must arrive all the same.
  invoke.cancel();
  expect(await setting).toBe(true);
});

test("the company's settings come as they are stored, or as the server has them", async () => {
  const { platform } = await page((_method, [isLocal]) => ({ name: isLocal ? "stored" : "server" }));
  const { getCorpSetting } = createPreloadAdapter(platform);
  // Both are asked at once, so this also shows that neither question ends the other.
  expect(await Promise.all([getCorpSetting(true), getCorpSetting(false)])).toEqual([{ name: "stored" }, { name: "server" }]);
});
