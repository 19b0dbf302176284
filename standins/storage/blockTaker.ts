/*
 * Takes the blocks of an upload and appends them to one file for each store id. A block's file key
 * is itself the grant that says which content may be written, so the progress of an upload is
 * nothing but the size of its file. take() opens the grant, looks for a misdeed, checks the block,
 * appends it under a lock and answers with the offset wanted next. What is refused leaves as a
 * thrown StorageRefusal, the rest as a Reply.
 */
import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { genCARGONResponse, parseCARGONRequest, type CARGONRequest } from "@/common/wire/cargonConverter";
import { readBytes } from "../readBytes";
import { pathOf, type Content } from "./content";
import { readGrant } from "./grants";
import { misbehave, StorageRefusal, type Reply } from "./reply";
import type { FindMisdeed, StorageOptions } from "./storageServer";

/** "User-ReturnCode" of a refusal. */
const isLocked = -89_110;
const wrongDigest = -89_111;

const largestBlockBytes = 16 * 1024 ** 2;

/** Checks the blocks of uploads and puts them together, one at a time for each file. */
export class BlockTaker {
  /**
   * Store ids with an append under way. Two blocks at once could both read the same file size
   * before either is written, and append mode would then put both at the end.
   */
  private readonly locked = new Set<string>();

  constructor(private readonly options: Pick<StorageOptions, "folder" | "grantKey" | "onGrown">) {}

  async take(request: IncomingMessage, findMisdeed: FindMisdeed): Promise<Reply> {
    const block = readBlock(await readBytes(request, largestBlockBytes));
    const { fileKey, fileSize, offset, data } = block;
    const content = readGrant("upload", Buffer.from(fileKey, "hex"), this.options.grantKey);
    const sent = { storeId: content?.storeId ?? "", offset, length: data.length, fileSize };
    if (!content) throw new StorageRefusal(403, "nobody has registered a file with this key", sent);
    const misdeed = await findMisdeed(content.sha);
    // Comes before any misdeed is played, so that a block that does not fit is refused for its own
    // reason.
    this.check(block, content, request.headers["data-md5"], sent);
    // A positive code, such as 7, travels inside a response with status 200; a negative one, such
    // as -89110, falls through to misbehave and becomes a 400 with a header.
    if (misdeed?.kind === "ret" && misdeed.ret > 0) return replyOf({ end: false, nextOffset: 0 }, sent, misdeed.ret);
    const failed = misbehave(misdeed, sent);
    if (failed) return failed;

    const { storeId, storedBytes } = content;
    if (this.locked.has(storeId)) throw new StorageRefusal(400, "another block of the file is on its way", sent, isLocked);
    this.locked.add(storeId);
    try {
      const kept = misdeed?.kind === "half" ? data.subarray(0, Math.ceil(data.length / 2)) : data;
      const held = await this.append(storeId, offset, kept);
      // Told also when a repeated block has added nothing; held is then the old size.
      this.options.onGrown(content, held);
      const isWrong = misdeed?.kind === "next";
      // An empty file ends with its one empty block, as 0 bytes are held and 0 wanted. The misdeed
      // "next" only falsifies the answer: the bytes are stored.
      const reply = replyOf({ end: held === storedBytes && !isWrong, nextOffset: isWrong ? misdeed.offset : held }, sent);
      return misdeed?.kind === "lost" ? { ...reply, stop: { kind: "cut", afterBytes: 0 }, answer: "lost" } : reply;
    } finally {
      this.locked.delete(storeId);
    }
  }

  private check({ sha, fileSize, offset, data }: CARGONRequest, content: Content, digest: unknown, sent: object): void {
    const { storedBytes } = content;
    if (sha !== content.sha || fileSize !== storedBytes)
      throw new StorageRefusal(403, "the file was registered with another digest or size", sent);
    if (offset + data.length > storedBytes || (data.length === 0 && storedBytes > 0))
      throw new StorageRefusal(400, "the block is empty or lies beyond the file's end", sent);
    if (createHash("md5").update(data).digest("hex") !== digest)
      throw new StorageRefusal(400, '"DATA-MD5" is not the digest of the block', sent, wrongDigest);
  }

  /** Without gaps: bytes from further on are asked for again, those that are there already stay. Answers how many there are. */
  private async append(storeId: string, offset: number, data: Uint8Array): Promise<number> {
    const file = await open(pathOf(this.options.folder, storeId), "a", 0o600);
    try {
      const { size: held } = await file.stat();
      // With 100 bytes held, a block at 120 would leave a gap and one of 50 bytes at 50 brings
      // nothing new: both answer 100. One of 80 bytes at 50 adds its last 30 and answers 130.
      if (offset > held || offset + data.length <= held) return held;
      await file.appendFile(data.subarray(held - offset));
      return offset + data.length;
    } finally {
      await file.close();
    }
  }
}

function readBlock(message: Buffer): CARGONRequest {
  try {
    return parseCARGONRequest(message);
  } catch (error) {
    throw new StorageRefusal(400, `not understood: ${String(error)}`);
  }
}

const replyOf = (response: { end: boolean; nextOffset: number }, sent: object, result = 0): Reply => ({
  status: 200,
  body: [genCARGONResponse(response, result)],
  answer: result ? String(result) : response.end ? "complete" : `next ${response.nextOffset}`,
  sent,
});
