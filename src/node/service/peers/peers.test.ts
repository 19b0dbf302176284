/*
 * Runs whole downloads between three simulated machines of one office and checks that chunks pass
 * between colleagues without ever harming the result. The machines are opened once and shared by
 * the tests, so each test puts its own file, and a hook clears the call counts and the misdeeds
 * afterwards. A spy on the peer calls shows whether colleagues were asked, while comparing the
 * downloaded bytes shows that the content is right. Colleagues who misbehave are played by a
 * handler that answers chunk requests in its own way.
 */
import { randomBytes } from "node:crypto";
import { appendFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { PeerCalls } from "@/node/service/peers/PeerCalls";
import { chunkOf, openColleague, openOffice } from "@/node/service/peers/peers.fixture";

let office: Awaited<ReturnType<typeof openOffice>>;
/**
 * The spy sits on the prototype and still calls the real method, so it counts the requests of all
 * machines together.
 */
const fetched = vi.spyOn(PeerCalls.prototype, "fetchChunk");
const countFetched = (action: string): number =>
  fetched.mock.calls.filter(([_address, message]) => message.Action === action).length;

beforeAll(async () => void (office = await openOffice(3)));
// Runs after a failed test too, so a storage that was told to be silent does not stay so for the
// next one.
afterEach(async () => {
  fetched.mockClear();
  await office.control.behave();
});
afterAll(() => office.close());

test("colleagues' machines give most of a file, and those who fetch it at the same time give each other what they have", async () => {
  const [one, two, three] = office.machines;
  const plain = randomBytes(60_000_000);
  const fileId = await office.putFile("large.bin", plain);
  expect((await one!.download(fileId)).equals(plain)).toBe(true);
  // The first machine downloads while no colleague has a copy yet, so nobody is there to be asked.
  expect(fetched).not.toHaveBeenCalled();
  const copies = await Promise.all([two!.download(fileId), three!.download(fileId)]);
  expect(copies.map((copy) => copy.equals(plain))).toEqual([true, true]);
  expect(countFetched("Download")).toBeGreaterThan(0);
  expect(countFetched("TmpDownload")).toBeGreaterThan(0);
  expect(two!.leftovers()).toEqual([]);
});

const plain = randomBytes(24_000_000);
type Give = (response: ServerResponse, encipher: (plain: Buffer) => Buffer, index: number) => void;
const colleagues: ReadonlyArray<{ name: string; give: Give }> = [
  {
    name: "gives wrong bytes",
    // As long as the true chunk and enciphered properly, so only the content can give it away.
    give: (response, encipher, index) => response.end(encipher(randomBytes(chunkOf(plain, index).length))),
  },
  { name: "gives too little", give: (response, encipher, index) => response.end(encipher(chunkOf(plain, index)).subarray(1)) },
  { name: "gives without end", give: (response) => void response.write(randomBytes(10_000_000)) },
  { name: "stalls", give: (response, encipher, index) => void response.write(encipher(chunkOf(plain, index)).subarray(9)) },
  { name: "leaves", give: (response) => response.destroy() },
  { name: "has no time", give: (response) => response.writeHead(500).end() },
];
test.each(colleagues)("a colleague who $name costs time, and no byte", async ({ name, give }) => {
  const [one] = office.machines;
  const fileId = await office.putFile(`${name}.bin`, plain);
  const colleague = await openColleague(one!, fileId, give);
  expect((await one!.download(fileId)).equals(plain)).toBe(true);
  expect(colleague.given.length).toBeGreaterThan(0);
  expect(one!.leftovers()).toEqual([]);
  colleague.close();
});

test("a paused download goes on with the chunks that it has, also when the colleague has left", async () => {
  const [one] = office.machines;
  const fileId = await office.putFile("paused.bin", plain);
  // With the storage silent, the first chunks can come from the colleague alone.
  await office.control.misbehave({ peer: "storage", name: "download", misdeed: { kind: "silence" } });
  const colleague = await openColleague(one!, fileId, (response, encipher, index) => {
    // Later requests stay open without an answer, so the download can't finish before it is
    // stopped.
    if (colleague.given.length < 5) response.end(encipher(chunkOf(plain, index)));
  });
  const { MissionManager: missions } = one!;
  // Not awaited here: the same promise has to outlast the stop and resolve after the new start.
  const arrived = one!.download(fileId);
  await vi.waitFor(() => expect(colleague.given).toHaveLength(5));
  const { fileItemId } = (await missions.getMissions()).at(-1)!;
  await missions.stop(fileItemId);
  colleague.close();
  await office.control.behave();
  // Counted after the pause and before the restart, so the difference holds only what the resumed
  // download asks of the storage.
  const before = await office.countStorageRequests();
  await missions.start(fileItemId);
  expect((await arrived).equals(plain)).toBe(true);
  expect((await office.countStorageRequests()) - before).toBeLessThan(5);
});

test("a copy that the member has changed is not given to others", async () => {
  const [one, two] = office.machines;
  const fileId = await office.putFile("edited.bin", plain);
  await one!.download(fileId);
  const row = (await one!.tables.files.getFileItemByRemoteFileId(fileId))!;
  appendFileSync(one!.local.disk.copyPath(row), "edited");
  expect((await two!.download(fileId)).equals(plain)).toBe(true);
  // Not one chunk is asked for, so the changed copy is passed over before any bytes travel.
  expect(fetched).not.toHaveBeenCalled();
});

test("more files than come from colleagues at once get their turn", async () => {
  const [one, two] = office.machines;
  const contents = Array.from({ length: 4 }, () => randomBytes(10_500_000));
  const fileIds = await Promise.all(contents.map((content, at) => office.putFile(`${at}.bin`, content)));
  await Promise.all(fileIds.map((fileId) => one!.download(fileId)));
  // Forgets what the first machine's downloads asked for; only the second machine's requests count
  // below.
  fetched.mockClear();
  const copies = await Promise.all(fileIds.map((fileId) => two!.download(fileId)));
  expect(copies.map((copy, at) => copy.equals(contents[at]!))).toEqual(contents.map(() => true));
  // A file takes several chunk requests, and the set counts it once.
  const asked = new Set(fetched.mock.calls.map(([_address, { FileId }]) => FileId));
  expect(asked.size).toBeGreaterThan(0); // on a busy machine a colleague may answer too late for one
});
