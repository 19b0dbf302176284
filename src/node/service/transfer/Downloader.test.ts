import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";
import { openTestDownloader } from "@/node/service/transfer/engines.fixture";
import type { Cipher } from "../../../../standins/storage/content";

const temp = mkdtempSync(join(tmpdir(), "nb-downloads-"));
let member: TestMember;
let downloads: ReturnType<typeof openTestDownloader>;
let spaceId: string;

beforeAll(async () => {
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.vid, "下载");
  downloads = openTestDownloader(member, temp);
});
afterAll(async () => {
  await member.close();
  rmSync(temp, { recursive: true });
});

const put = (plain: Buffer, cipher: Cipher = "aes-128-cbc"): Promise<string> =>
  member.control.putFile(member.vid, spaceId, `${randomBytes(4).toString("hex")}.bin`, plain, { cipher });

const contents: ReadonlyArray<{ name: string; bytes: number; cipher?: Cipher }> = [
  { name: "an empty file", bytes: 0 },
  { name: "a small one with the other cipher", bytes: 15, cipher: "sm4-cbc" },
  { name: "a full piece", bytes: 1_048_560 },
  { name: "several rounds of blocks", bytes: 21_000_000, cipher: "sm4-cbc" },
  { name: "without a key", bytes: 5_000_000, cipher: "none" },
];
test.each(contents)("a file arrives byte for byte: $name", async ({ bytes, cipher }) => {
  const plain = randomBytes(bytes);
  const mission = await downloads.missionOf(await put(plain, cipher));
  await downloads.run(mission);
  expect(readFileSync(mission.finishedPath).equals(plain)).toBe(true);
});
