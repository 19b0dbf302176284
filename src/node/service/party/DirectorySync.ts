import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import type { DirectoryNode } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import { moniter } from "@/common/moniter/moniter";
import { Vorlix_PartyFunc as PartyFunc, Vorlix_PartyReturnType as ReplyKind } from "@/common/wire/directory";
import type { InvokeShell } from "@/node/lib/invoke";
import type { MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { diskaddr, Vorlix_ArchNodeList, Vorlix_ArchNodeReq, Vorlix_PartyReq } from "@/node/model/logic_model/diskaddr";
import { Hxcorplogic_ArchNode, type Hxcorplogic_GetArchChangeResp } from "@/node/model/logic_model/hxcorplogic";
import type { Sendable } from "@/node/model/logic_model/record";
import { readNodeData } from "@/node/service/party/readNodeData";
import { sortPatches } from "@/node/service/party/sortPatches";
import type { StoredDirectory } from "@/node/service/party/StoredDirectory";
import type { RestManager } from "@/node/service/rest/RestManager";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";
import { loadSchema } from "@/proto/loadSchema";

type DirectorySyncNeeds = {
  readonly rest: Pick<RestManager, "post">;
  readonly invokeShell: InvokeShell;
  readonly directory: StoredDirectory;
  /** Ends a run with the sign-in. */
  readonly signal: AbortSignal;
};

/** Nodes in one list. */
const listLength = 1000;
const log = new Logger("DirectorySync");

/** Brings the stored directory in step with the server's. */
export class DirectorySync {
  constructor(private readonly needs: DirectorySyncNeeds) {}

  /** Nobody waits for it: every window is told of its end. */
  syncAddressBook(): void {
    const { directory } = this.needs;
    // One that has yet to begin will see every change until then.
    if (directory.runs.size === 0) directory.runs.add(() => this.run(directory, false)).catch(() => {}); // logged
  }

  forceInitDownloadAddressBookV3(): Promise<void> {
    const { directory } = this.needs;
    return directory.runs.add(() => this.run(directory, true));
  }

  getCliVersion(): Promise<string> {
    return this.needs.directory.readVersion();
  }

  async updateUserInfo(nodes: readonly DirectoryNode[]): Promise<readonly MemberPatch[]> {
    const { directory } = this.needs;
    const asked = nodes.map((node) => new Hxcorplogic_ArchNode(node));
    const request = await this.askForNodes(directory, asked, ReplyKind.kReturnJson);
    const { get_data_resp } = await diskaddr.party(this.needs.rest, request);
    const { members } = sortPatches(get_data_resp.patch_list);
    await directory.store({ members });
    return members;
  }

  private async run(directory: StoredDirectory, isFromStart: boolean): Promise<void> {
    try {
      await this.follow(directory, isFromStart ? "" : await directory.readVersion());
      this.announce("GETPARTY_SUCCESS");
    } catch (error) {
      log.error("the directory is not in step:", error);
      this.announce("GETPARTY_ERROR");
      throw error;
    }
  }

  /**
   * Takes one list of changes after the other until the server has no newer version. What a version stands for is stored before
   * the version: a run that breaks off is taken up there. A download of everything goes into a draft; one that breaks off begins
   * anew.
   */
  private async follow(directory: StoredDirectory, from: string): Promise<void> {
    await directory.dropDraft();
    let version = from;
    let draft: StoredDirectory | undefined;
    for (;;) {
      const { cli_version, node_list, has_more, is_whole } = await this.askForChanges(directory, version);
      if (cli_version !== version) {
        if (version === "" || is_whole) {
          draft = await directory.beginDraft();
          version = "";
        }
        const target = draft ?? directory;
        await this.take(target, node_list);
        await target.keepVersion(version, cli_version);
        version = cli_version;
        if (has_more || node_list.length > 0) continue; // what changes meanwhile comes too
      }
      if (!draft) return;
      await directory.publishDraft();
      draft = undefined; // what pages have changed in the old directory since the last answer comes once more
    }
  }

  /** Additions first: who changes departments is never in none. */
  private async take(directory: StoredDirectory, nodes: readonly Hxcorplogic_ArchNode[]): Promise<void> {
    const changed = nodes.filter((node) => !node.is_delete);
    const removed = nodes.filter((node) => node.is_delete);
    let delaySeconds = 0;
    if (changed.length > 0) {
      delaySeconds = await this._fastSaveProtobufVersion(directory, changed).catch(
        () => this._fastSave(directory, changed), // slower and more patient; what was stored by now is written once more
      );
    }
    if (removed.length > 0) await directory.realDeleteNodeListFromDb(removed);
    await wait(delaySeconds * 1000, undefined, { signal: this.needs.signal });
  }

  /** Answers for how many seconds the server wants to be left alone. */
  private async _fastSaveProtobufVersion(directory: StoredDirectory, nodes: readonly Hxcorplogic_ArchNode[]): Promise<number> {
    const request = await this.askForNodes(directory, nodes, ReplyKind.kReturnPbBinary);
    try {
      const bytes = await this.fetch("diskaddr/party", request, 3, 300);
      const parts = readNodeData(bytes, "HXCORPLOGIC.GetArchNodeDataRsp");
      return await this.save(directory, nodes, parts, "-- after _fastSaveProtobufVersion() success");
    } catch (error) {
      log.error("PartyManager:_fastSaveProtobufVersion, error: ", error);
      throw error;
    }
  }

  private async _fastSave(directory: StoredDirectory, nodes: readonly Hxcorplogic_ArchNode[]): Promise<number> {
    const type = (await loadSchema()).lookupType("ArchNodeList");
    const list = { nodes: nodes.map((node) => node.convertToBigIntSafeJsonObject()) };
    const data = Buffer.from(type.encode(type.fromObject(list)).finish()).toString("base64");
    const request = new Vorlix_ArchNodeReq({ corpid: directory.corpId, vid: directory.vid, data });
    const bytes = await this.fetch("diskaddr/arch_node", request, 10, 2000);
    return await this.save(directory, nodes, readNodeData(bytes, "ArchNodeData"), "-- after _fastSave() success");
  }

  /** The server describes the nodes in the order in which they were asked for, however long its answer is. */
  private async save(
    directory: StoredDirectory,
    nodes: readonly Hxcorplogic_ArchNode[],
    parts: ReturnType<typeof readNodeData>,
    label: string,
  ): Promise<number> {
    let count = 0;
    let delaySeconds = 0;
    for await (const { patch_list, delay_second } of parts) {
      const from = count;
      await directory.store(sortPatches(patch_list.map((patch, n) => ({ ...patch, seq: nodes[from + n]?.seq }))));
      count += patch_list.length;
      delaySeconds = Math.max(delaySeconds, delay_second);
      this.showMemoryUsage(label);
    }
    // Nobody would ask for the missing ones again.
    if (count !== nodes.length) throw new Error(`${count} nodes came instead of ${nodes.length}`);
    return delaySeconds;
  }

  private showMemoryUsage(label: string): void {
    const line = "/".repeat(49);
    for (const text of [line, line, `///   ${label}`]) log.info(text);
    for (const [name, bytes] of Object.entries(process.memoryUsage()))
      log.info(`///   ${name} ${Math.round((bytes / 1024 / 1024) * 100) / 100} MB`);
    moniter.physical();
    for (const text of [line, line]) log.info(text);
  }

  private async askForChanges(directory: StoredDirectory, version: string): Promise<Hxcorplogic_GetArchChangeResp> {
    const { corpId: corpid, vid } = directory;
    const request = new Vorlix_PartyReq({ func: PartyFunc.kGetArchChange, corpid, vid, cli_version: version, limit: listLength });
    const ask = () => diskaddr.party(this.needs.rest, request);
    const { get_change_resp: changes } = await retryHttpRequest(ask, 3, 300);
    if (changes.cli_version === "") throw new Error("the reply tells no changes");
    return changes;
  }

  private async askForNodes(
    { corpId: corpid, vid }: StoredDirectory,
    nodes: readonly Hxcorplogic_ArchNode[],
    return_type: number,
  ): Promise<Vorlix_PartyReq> {
    const json = Vorlix_ArchNodeList.bigIntSafeJsonStringify(new Vorlix_ArchNodeList({ nodes: [...nodes] }));
    const node_list_gzip = (await promisify(gzip)(json)).toString("base64");
    return new Vorlix_PartyReq({ func: PartyFunc.kGetArchNodeData, corpid, vid, use_gzip: true, node_list_gzip, return_type });
  }

  private async fetch(path: string, request: Sendable, tries: number, pauseMs: number): Promise<Buffer> {
    const startedAt = performance.now();
    const form = request.convertToBigIntSafeJsonObject();
    const bytes = await retryHttpRequest(
      async () => {
        const reply = await this.needs.rest.post(path, form, undefined, { slient: true, responseType: "arraybuffer" });
        if (!Buffer.isBuffer(reply?.data)) throw new Error(`no node data from ${path}`);
        return reply.data;
      },
      tries,
      pauseMs,
    );
    log.info(`${path}: ${bytes.length} bytes in ${Math.round(performance.now() - startedAt)} ms`);
    return bytes;
  }

  /** Nobody else's windows wait for it. */
  private announce(message: "GETPARTY_SUCCESS" | "GETPARTY_ERROR"): void {
    const { invokeShell, signal } = this.needs;
    if (!signal.aborted) void invokeShell("mainService.broadcast", [message]);
  }
}
