import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";
import { openTestUploader } from "@/node/service/transfer/engines.fixture";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

const folder = mkdtempSync(join(tmpdir(), "nb-uploads-"));
let member: TestMember;
let uploads: ReturnType<typeof openTestUploader>;

beforeAll(async () => {
  member = await openTestMember();
  uploads = openTestUploader(member, await member.control.addSpace(member.vid, "上传"));
});
afterAll(async () => {
  await member.close();
  rmSync(folder, { recursive: true });
});

function write(plain: Buffer): string {
  const path = join(folder, `${randomBytes(4).toString("hex")}.bin`);
  writeFileSync(path, plain);
  return path;
}

const digestOf = (plain: Buffer): string => createHash("sha1").update(plain).digest("hex");

const contents: ReadonlyArray<{ name: string; bytes: number; cipher?: PieceCipher }> = [
  { name: "an empty file", bytes: 0 },
  { name: "a full piece", bytes: 1_048_560 },
  { name: "several pieces with the other cipher", bytes: 6_000_001, cipher: "sm4" },
];
test.each(contents)("the server gets what the file holds: $name", async ({ bytes, cipher = "aes" }) => {
  const plain = randomBytes(bytes);
  uploads.cipher.value = cipher;
  const upload = uploads.newUpload(write(plain));
  const ending = uploads.ending(upload.id);
  uploads.uploader.add([upload]);
  const { file, errorCode } = await ending;
  expect(errorCode).toBeUndefined();
  const fileId = await uploads.report(file);
  expect(await member.control.contentOf(fileId)).toMatchObject({ sizeBytes: bytes, sha: digestOf(plain) });
});
