/*
 * Checks the order of blocks and events in the uploader and the order of tasks in the hash pool,
 * without a real worker or network. openPool gives a pool whose one worker answers from a
 * function; open builds an uploader on it whose posts pile up in an array until next answers the
 * oldest. The tests then compare what was posted with what the handlers heard. Digests are fixed
 * strings, so sizes and offsets are what counts.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { genCARGONResponse, parseCARGONRequest } from "@/common/wire/cargonConverter";
import { CargonWebUploader, type UploaderOptions } from "@/renderer/editor/uploads/CargonWebUploader";
import { HashPool, type HashWorker } from "@/renderer/editor/uploads/HashPool";
import type { HashReply, HashRequest } from "@/renderer/editor/uploads/hashRequests";

/** Answers at once, or as told. */
function openPool(answer = ({ type }: HashRequest): HashReply => ({ type: "done", data: type.startsWith("get") ? "0a" : "" })) {
  const asked: string[] = [];
  const pool = new HashPool();
  // fork puts the pool's listener here, so a call of tell acts as a message from the worker.
  let tell = (_event: { data: HashReply }): void => {};
  const worker = {
    addEventListener(name: string, listener: typeof tell) {
      if (name === "message") tell = listener;
    },
    postMessage(request: HashRequest) {
      asked.push(request.type);
      // A microtask later, because a real worker's reply doesn't arrive within postMessage either.
      queueMicrotask(() => tell({ data: answer(request) }));
    },
  } as unknown as HashWorker;
  void pool.fork(worker);
  // Until this message the worker isn't idle, and tasks would just wait.
  tell({ data: { type: "ready" } });
  return { pool, asked };
}

const fileOf = (name: string, size: number): File => new File([new Uint8Array(size)], name);

/** An uploader before a storage service whose answers the test gives. */
function open(options: UploaderOptions = {}) {
  const heard: string[] = [];
  const posts: Array<{
    readonly offset: number;
    readonly length: number;
    readonly answer: (reply: number | "end" | Error) => void;
  }> = [];
  const uploader = new CargonWebUploader({
    pool: openPool().pool,
    post: (_domain, message) =>
      new Promise((done, fail) => {
        const { offset, data } = parseCARGONRequest(message);
        const answer = (reply: number | "end" | Error): void => {
          if (reply instanceof Error) fail(reply);
          else done(genCARGONResponse({ end: reply === "end", nextOffset: reply === "end" ? 0 : reply }));
        };
        posts.push({ offset, length: data.length, answer });
      }),
    events: {
      createFile: (file, done) => done(true, { domain: "storage", fileKey: "0b", fileId: file.get("id") }),
      fileSign: (percent, file) => void heard.push(`${file.get("name")} ${percent}`),
      fileComplete: (file) => void heard.push(`${file.get("name")} complete`),
      fileError: (error, file) => void heard.push(`${file.get("name")} ${error}`),
    },
    ...options,
  });
  // Waits for a post, since reading and digesting take several turns, then answers the oldest and
  // lets what follows from it run.
  const next = async (reply: number | "end" | Error): Promise<void> => {
    await vi.waitFor(() => expect(posts.length).toBeGreaterThan(0));
    posts.shift()!.answer(reply);
    await flushPromises();
  };
  const idOf = (name: string): string =>
    uploader.fileQueueManager.getAllFiles().find((file) => file.get("name") === name)?.id ?? "";
  return { uploader, heard, posts, next, idOf };
}

test("two files run at once, blocks follow the service's word, and the third waits for a place", async () => {
  const { uploader, heard, posts, next } = open();
  uploader.add([fileOf("a", 600_000), fileOf("b", 0), fileOf("c", 10)]);
  await vi.waitFor(() => expect(posts).toHaveLength(2));
  // Signing goes in steps of 524288: the start reports 0, the first chunk 0 again, and the second
  // ceil(524288 / 600000 * 100) = 88.
  expect(heard.filter((line) => line.startsWith("a"))).toEqual(["a 0", "a 0", "a 88"]);
  expect(heard.some((line) => line.startsWith("c"))).toBe(false);
  // Which file posts first is left open, so sorting by length makes sure that next answers a
  // before b.
  posts.sort((one, other) => other.length - one.length);
  expect(posts.map(({ offset, length }) => [offset, length])).toEqual([
    [0, 65_536],
    [0, 0],
  ]);
  await next(65_536);
  // Ends b, which frees the place for c.
  await next("end");
  await vi.waitFor(() => expect(posts).toHaveLength(2));
  posts.sort((one, other) => other.length - one.length);
  // After 65536 bytes a has 534464 left, so its second block is a full 524288.
  expect(posts.map(({ offset, length }) => [offset, length])).toEqual([
    [65_536, 524_288],
    [0, 10],
  ]);
  await next("end");
  await next("end");
  expect(heard.filter((line) => line.endsWith("complete"))).toEqual(["b complete", "a complete", "c complete"]);
});

test("a file that goes on before its pause has taken hold sends each block once at a time", async () => {
  const { uploader, heard, posts, next, idOf } = open();
  uploader.add([fileOf("a", 1_000_000)]);
  await next(65_536);
  await vi.waitFor(() => expect(posts).toHaveLength(1));
  uploader.pause(idOf("a"));
  uploader.resumeUpload(idOf("a"));
  await flushPromises();
  // The resumed run waits until the stopped one has its answer, so there is no second post yet.
  expect(posts).toHaveLength(1);
  // The stopped run drops this answer, so the new run sends from 65536 again and not from 589824.
  await next(589_824);
  await vi.waitFor(() => expect(posts).toMatchObject([{ offset: 65_536 }]));
  await next("end");
  expect(heard.at(-1)).toBe("a complete");
});

test("a block that fails four times fails the file, which can begin anew; a cancelled one is gone", async () => {
  const { uploader, heard, next, posts, idOf } = open();
  uploader.add([fileOf("a", 10)]);
  // One try and three retries; the fourth error reaches fileError.
  for (let time = 0; time < 4; time++) await next(new Error("CargonError,-89111"));
  expect(heard.at(-1)).toBe("a CargonError,-89111");
  uploader.resumeUpload(idOf("a"));
  await vi.waitFor(() => expect(posts).toHaveLength(1));
  uploader.cancel(idOf("a"));
  // The answer reaches a stopped run, so no completion follows. The last thing heard is from the
  // second signing, where a file smaller than a step reports 100.
  await next("end");
  expect(heard.at(-1)).toBe("a 100");
  expect(uploader.fileQueueManager.getAllFiles()).toEqual([]);
});

test("what is sent next is digested first, and a worker that can't read is asked six times", async () => {
  const { pool, asked } = openPool(({ type }) =>
    type === "getMD5" ? { type: "retry", data: "locked" } : { type: "done", data: "" },
  );
  const chunk = new Blob();
  // Takes the one worker at once and holds it through its retries, so the three tasks below wait
  // together.
  const first = pool.run("getMD5", undefined, 2).result;
  const tasks = [pool.run("appendMD5", { state: undefined, chunk }, 2), pool.run("appendSHA1", { state: undefined, chunk }, 1)];
  const ahead = pool.run("chunkMD5", new Uint8Array(), 3);
  // Goes from 3 to 0 and so passes both append tasks, of which 1 comes before 2.
  ahead.hurry(0);
  await expect(first).rejects.toThrow("locked");
  await Promise.all([...tasks, ahead].map(({ result }) => result));
  expect(asked).toEqual([...Array.from({ length: 6 }, () => "getMD5"), "chunkMD5", "appendSHA1", "appendMD5"]);
});
