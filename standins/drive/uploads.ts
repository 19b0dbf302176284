/*
 * Takes an upload through its two ends, with the sending of the blocks between them.
 * `registerUpload` checks the announced size, digests and key, and keeps them under a new store
 * id. `reportUpload` finds them by that id, compares them with what storage has, and makes the
 * file or version. The outcome stays on the kept upload, which is what makes a second report
 * harmless.
 */
import { DriveResult } from "@/common/wire/results";
import { storedSizeOf } from "@/common/wire/storedFile";
import { Refusal, type Member } from "../company/company";
import { storeIdOf } from "../company/entryFacts";
import type { Upload } from "../company/uploads";
import type { Content } from "../storage/content";
import type { World } from "../world";
import type { createFields } from "./create";
import { notUnderstood, type Fields } from "./form";
import { describeFile } from "./records";

type UploadFields = Fields<typeof createFields>;

/**
 * It always throws, but the compiler does not narrow types after a plain call of it; where a value
 * must be known to exist afterwards, the callers write `return refuse(...)`.
 */
const refuse = (why: string): never => {
  throw new Refusal(notUnderstood, why);
};

/**
 * Before the first block: answers where the content goes, under which key and store id, or that storage has it already. It makes no
 * file yet, so it may be repeated, and nobody asks for the member's rights before the end.
 */
export async function registerUpload(world: World, member: Member, fields: UploadFields): Promise<object> {
  const { company, storage } = world;
  const { name = "", sha = "", md5 = "", encry_key: key = "" } = fields;
  // An absent size gives NaN here; the check for digits below refuses it before anything is
  // registered.
  const sizeBytes = Number(fields.size);
  const storedBytes = key ? storedSizeOf(sizeBytes) : sizeBytes;
  if (name === "" || !/^\d+$/.test(fields.size ?? "")) refuse("a file has a name and a size");
  // Only lower-case hexadecimal passes: 40 digits for the SHA-1, 32 for the MD5.
  if (!/^[\da-f]{40}$/.test(sha) || !/^[\da-f]{32}$/.test(md5)) refuse("the digests are missing");
  if (key && Buffer.from(key, "base64").length !== 16) refuse("a content key has 16 bytes");
  if (key && fields.encry_size !== String(storedBytes)) refuse(`enciphered it has ${storedBytes} bytes`);
  const facts = { sizeBytes, storedBytes, md5, sha, key };
  const same = company.uploads.findSame(facts);
  // Each registration has a store id of its own, even for content that is there already.
  const content = { storeId: storeIdOf(company.newId()), ...facts };
  // Finding the same content is not enough: `is_exist` is true only if storage could also share it
  // under the new store id.
  const isThere = same !== undefined && (await storage.share(same, content.storeId));
  // Added even when no block has to be sent, because `reportUpload` looks it up by store id in
  // either case.
  company.uploads.add({ content, by: member.vid });
  const dns = await storage.address();
  return { dns, url: "", key: storage.uploadKey(content), store_id: content.storeId, is_exist: isThere };
}

/** After the last block: makes the file or its new version. Asked again, it answers with the same file. */
export async function reportUpload(world: World, member: Member, fields: UploadFields): Promise<object> {
  const { company, storage } = world;
  const upload = company.uploads.find(fields.store_id ?? "");
  if (!upload || upload.by !== member.vid) return refuse("the member has registered no such upload");
  const { content } = upload;
  // An absent key counts as an empty one, which is how `registerUpload` kept it.
  if (fields.size !== String(content.sizeBytes) || (fields.encry_key ?? "") !== content.key)
    refuse("it was registered with another size or key");
  // Once there is an outcome, storage is not asked again: the content is compared with itself and
  // passes.
  const digests = upload.outcome ? content : await storage.digest(content);
  if (!digests) return refuse("the content is not complete");
  if (digests.md5 !== content.md5 || digests.sha !== content.sha) refuse("the content is not what was registered");
  // `makeFile` runs without waiting, so of two reports that overlap the first sets the outcome and
  // the second finds it. If it throws, the outcome stays unset and the report can be repeated.
  upload.outcome ??= makeFile(world, member, fields, content);
  const { file, conflict } = upload.outcome;
  return {
    new_file_2: describeFile(world, member, file),
    ...(conflict && { update_conflict: true, conflict_file_2: describeFile(world, member, conflict) }),
  };
}

function makeFile({ files }: World, member: Member, fields: UploadFields, content: Content): NonNullable<Upload["outcome"]> {
  const { name = "", space_id: spaceId = "", father_id: folderId = "" } = fields;
  try {
    if (!fields.update) return { file: files.upload(member, { spaceId, folderId }, name, content) };
    return files.update(member, fields.update_file_id ?? "", name, content, fields.update_store_id ?? "");
  } catch (error) {
    // A missing file or space is reported as nothing to transfer, with the same message; other
    // errors pass unchanged.
    const isGone = error instanceof Refusal && (error.ret === DriveResult.noSuchFile || error.ret === DriveResult.noSuchSpace);
    throw isGone ? new Refusal(DriveResult.nothingToTransfer, error.message) : error;
  }
}
