/*
 * Answers the requests of other machines for one signed-in member: whether a file is here, chunks
 * of it, and news about who has which chunk. CheckFile has to come before Download, since a right
 * answer there enters host and file in the set that Download looks into; TmpDownload goes by the
 * digest of the store id instead. Both ways of giving end in one method, which also notes the
 * asker's address. FinishIndex and Complete are passed on to the addresses noted for the same
 * file.
 */
import { createReadStream } from "node:fs";
import type { ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { Logger } from "@/common/logsink";
import type { FileRange } from "@/node/service/peers/ChunkFiles";
import { createEncryptPipeWithToken, decryptKeyWithToken, isChallenge } from "@/node/service/peers/P2PCrypto";
import { P2PAction, P2PErrMsg, P2PMaxServerCount, type P2PRequest, type PeerMessage } from "@/node/service/peers/P2PRequest";
import { handleError, type PeerAnswers } from "@/node/service/peers/P2PServer";

/**
 * Both find functions give a place on disk, not content, and undefined when there is nothing to
 * give. Indexes count chunks from zero.
 */
export type AnswerParts = {
  readonly post: (address: string, message: PeerMessage) => Promise<unknown>;
  readonly getTokenWithFileId: (fileId: string) => Promise<string>;
  /** A chunk of the member's copy, if it is that version and unchanged. */
  readonly findInCopy: (fileId: string, storeId: string, index: number) => Promise<FileRange | undefined>;
  /** A chunk of a download that is under way. */
  readonly findInDownload: (fileId: string, storeIdMD5: string, index: number) => FileRange | undefined;
  readonly handleReceiveNotifyIndex: (request: P2PRequest) => void;
  readonly handleReceiveNotifyComplete: (request: P2PRequest) => void;
};

/** One who guesses does so often. */
const mostWrongChallenges = 100;

/** What colleagues' machines get to hear while a member is signed in. Anybody on the network may ask. */
export class P2PAnswers implements PeerAnswers {
  private readonly log = new Logger("node/service/p2p/P2PServer");
  /**
   * Addresses are as the askers gave them. A request for a chunk enters one, Complete strikes it
   * out.
   */
  private readonly mapOfFileIdAndDownloaderSet = new Map<string, Set<string>>();
  /**
   * Chunks on their way out now, of all files together.
   */
  private downloaderCount = 0;
  /** Hosts with the files whose tokens they have, as far as they have shown it. */
  private readonly trusted = new Set<string>();
  /**
   * Counted by host across all files; a right answer does not lower the number.
   */
  private readonly wrongChallenges = new Map<string, number>();

  constructor(private readonly parts: AnswerParts) {}

  async handleGeneralRequest(request: P2PRequest, response: ServerResponse): Promise<void> {
    const { parts } = this;
    switch (request.action) {
      case P2PAction.CheckFile:
        return await this.handleCheckFile(request, response);
      case P2PAction.Download:
        return await this.handleDownload(request, response);
      case P2PAction.TmpDownload:
        return await this.handleTmpDownload(request, response);
      case P2PAction.FinishIndex:
        this.relay(request, P2PAction.NotifyIndex);
        break;
      case P2PAction.Complete:
        // Struck out before the relay: who has the whole file needs no more news of its chunks.
        this.mapOfFileIdAndDownloaderSet.get(request.valueForKey("FileId"))?.delete(request.ownAddress);
        this.relay(request, P2PAction.NotifyComplete);
        break;
      case P2PAction.NotifyIndex:
        parts.handleReceiveNotifyIndex(request);
        break;
      case P2PAction.NotifyComplete:
        parts.handleReceiveNotifyComplete(request);
        break;
      default:
        return handleError(response, P2PErrMsg.UnknownAction);
    }
    // Sent without waiting for the relayed posts, so a slow colleague does not hold up the asker.
    return void response.end("{}");
  }

  private async handleCheckFile(request: P2PRequest, response: ServerResponse): Promise<void> {
    // A failure, such as a token that can't be had, ends in the same FileNotFound as a wrong
    // challenge.
    const CheckKey = await this.answerChallenge(request).catch((error: unknown) =>
      this.log.warn("no answer to CheckFile:", error),
    );
    if (CheckKey === undefined) return handleError(response, P2PErrMsg.FileNotFound);
    return void response.end(JSON.stringify({ CheckKey }));
  }

  private async answerChallenge(request: P2PRequest): Promise<string | undefined> {
    const { host } = request;
    const fileId = request.valueForKey("FileId");
    const wrongCount = this.wrongChallenges.get(host) ?? 0;
    if (wrongCount >= mostWrongChallenges) return undefined;
    // Chunk 0 stands for the whole copy. As this comes before the token, nobody has the server
    // asked for tokens of files that are not here.
    if (!(await this.parts.findInCopy(fileId, request.valueForKey("StoreId"), 0))) return undefined;
    const token = await this.parts.getTokenWithFileId(fileId);
    // Deciphered with another token the text turns to noise, which hardly ever has the form of a
    // challenge.
    const challenge = decryptKeyWithToken(request.valueForKey("CheckKey"), token);
    if (isChallenge(challenge)) {
      this.trusted.add(`${host} ${fileId}`);
      return challenge;
    }
    this.wrongChallenges.set(host, wrongCount + 1);
    return undefined;
  }

  /** All chunks of a file are enciphered alike: many of them tell a stranger how each begins. */
  private async handleDownload(request: P2PRequest, response: ServerResponse): Promise<void> {
    const fileId = request.valueForKey("FileId");
    if (!this.trusted.has(`${request.host} ${fileId}`)) return void response.end();
    // The search is handed over as a function, so the disk is looked at only once there is room
    // for another sender.
    await this.giveChunk(request, response, () => this.parts.findInCopy(fileId, request.valueForKey("StoreId"), request.index));
  }

  /** It is the download of that very file, or the token of one would open the other. */
  private async handleTmpDownload(request: P2PRequest, response: ServerResponse): Promise<void> {
    const { index } = request;
    // Found before anything is counted: asking for a chunk that has not come yet takes no place
    // and enters no address.
    const chunk = this.parts.findInDownload(request.valueForKey("FileId"), request.valueForKey("StoreIdMD5"), index);
    if (!chunk) return void response.end();
    await this.giveChunk(request, response, async () => chunk);
  }

  private async giveChunk(
    request: P2PRequest,
    response: ServerResponse,
    find: () => Promise<FileRange | undefined>,
  ): Promise<void> {
    const fileId = request.valueForKey("FileId");
    // Comes before the limit, so that one who is turned away still hears who else has chunks.
    this.addDownloaderWithFileId(request.ownAddress, fileId);
    // No await may come between this check and the increment, or several requests could take the
    // last place together.
    if (this.downloaderCount >= P2PMaxServerCount) return void response.writeHead(500).end();
    this.downloaderCount++;
    // The event follows a finished answer as well as a broken connection, so the place is given
    // back either way.
    response.once("close", () => this.downloaderCount--);
    const [chunk, token] = await Promise.all([find(), this.parts.getTokenWithFileId(fileId)]);
    if (!chunk) return void response.end();
    const { path, start, length } = chunk;
    // The end of a read stream is inclusive: start 8 and length 4 read bytes 8 to 11. Each chunk
    // gets a cipher of its own and can be read without the others.
    await pipeline(createReadStream(path, { start, end: start + length - 1 }), createEncryptPipeWithToken(token), response);
  }

  private addDownloaderWithFileId(address: string, fileId: string): void {
    if (address === "") return;
    const downloaders = this.mapOfFileIdAndDownloaderSet.get(fileId) ?? new Set();
    this.mapOfFileIdAndDownloaderSet.set(fileId, downloaders.add(address));
  }

  /** To all others who fetch the file here. Nobody waits for them. */
  private relay(request: P2PRequest, Action: string): void {
    // The message goes on with its other fields as they came, so receivers learn who has the chunk
    // and not merely who passed it on.
    const { ownAddress, message } = request;
    if (ownAddress === "") return;
    for (const address of this.mapOfFileIdAndDownloaderSet.get(request.valueForKey("FileId")) ?? []) {
      if (address === ownAddress) continue;
      this.parts
        .post(address, { ...message, Action })
        .catch((error: Error) => this.log.info(`Post ${Action} error: `, error.message));
    }
  }
}
