/*
 * Uploads local files to become online documents and follows them until the server has finished.
 * Each import is kept in a map under the caller's name: start enters it, check asks after it and
 * cancel stops it. Until the server has given a task id, an import exists only here and is stopped
 * by aborting its upload; after that the server has to be asked. An entry leaves the map when its
 * start fails, the server reports an end, or a cancel takes effect.
 */
import { createReadStream } from "node:fs";
import { basename } from "node:path";
import type { ServiceOf } from "@/common/contract/calls";
import type { DocImportEnd, DocImportStatus } from "@/common/contract/documentServices";
import { EncodedValue } from "@/common/encodeForm";
import { Logger } from "@/common/logsink";
import type { SignIn } from "@/node/service/login/SignIn";

type Service = ServiceOf<"DocManager">;
/** What the server knows an import by. */
type Accepted = Readonly<Record<"filename" | "space_id" | "father_id" | "docid" | "taskid", string>>;
/**
 * Whether accepted is set decides how check and cancel treat the import, so it must not be set
 * before the server has answered.
 */
type Import = { readonly upload: AbortController; accepted?: Accepted };

/**
 * Check also gives this status by itself while the upload is on its way.
 */
const running = 1;
/** 20 MB take their time. The window that waits gives up later, or it would not hear of a failure. */
const longestUploadMs = 470_000;

async function readEncoded(path: string, signal: AbortSignal): Promise<EncodedValue> {
  let text = "";
  const pieces = createReadStream(path, { encoding: "base64", signal }) as AsyncIterable<string>;
  // The stream holds back incomplete groups of three bytes, so the joined pieces are one valid
  // base64 text. Its "+", "/" and "=" must be escaped in a form: a file with "text" gives
  // "dGV4dA%3D%3D".
  for await (const piece of pieces) text += encodeURIComponent(piece);
  return new EncodedValue(text);
}

/** Local files on their way to becoming online documents, by the caller's name for each. They go on at the server. */
export class DocumentImports {
  private readonly log = new Logger("node/service/DocumentImports");
  private readonly imports = new Map<string, Import>();

  constructor(private readonly signIn: Pick<SignIn, "rest" | "identity">) {}

  async start({ path, id, spaceId, fatherId }: Parameters<Service["docImport"]>[0]): ReturnType<Service["docImport"]> {
    const key = id || path;
    const one: Import = { upload: new AbortController() };
    // Entered before the first await, so that a check or cancel finds the import while its file is
    // still being read.
    this.imports.set(key, one);
    const { signal } = one.upload;
    try {
      const target = { filename: basename(path), space_id: spaceId, father_id: fatherId };
      const data = await readEncoded(path, signal);
      const form = { func: 1, data, ...target, ...this.signIn.identity };
      const reply = await this.signIn.rest.post("disk/importdoc", form, undefined, { signal, timeoutMs: longestUploadMs });
      const { docid, taskid } = (reply?.body ?? {}) as Partial<Accepted>;
      if (!docid || !taskid) throw new Error("the server has not taken the file");
      one.accepted = { ...target, docid, taskid };
      return { docid, taskid };
    } catch (error) {
      this.log.error("docImport error", error);
      // A cancel may have removed the entry meanwhile, and a new import may have taken the name;
      // that one must stay.
      if (this.imports.get(key) === one) this.imports.delete(key);
      return false;
    }
  }

  /** An import is over when the server says so: a request that fails tells nothing. */
  async check({ id }: { readonly id: string }): ReturnType<Service["checkDocImportStatus"]> {
    const one = this.imports.get(id);
    if (!one) return false;
    if (!one.accepted) return { body: { status: running } };
    const { rest, identity } = this.signIn;
    try {
      const reply = await rest.post("disk/importdoc", { func: 2, ...one.accepted, ...identity });
      const body = reply?.body as DocImportStatus | undefined;
      // An answer without a status counts like a failed request: the import stays known and can be
      // asked about again.
      if (body?.status === undefined) return undefined;
      if (body.status !== running && this.imports.get(id) === one) this.imports.delete(id);
      return { body };
    } catch (error) {
      this.log.error("checkDocImportStatus error", error);
      return undefined;
    }
  }

  /** What the server has not cancelled stays known: its row goes on asking for it. */
  async cancel(ids: readonly string[]): ReturnType<Service["cancelDocImport"]> {
    const stopped: DocImportEnd[] = [];
    const accepted = new Map<string, string>();
    for (const id of ids) {
      const one = this.imports.get(id);
      // Keyed by task id, because the server's answer names tasks, while the map of imports goes
      // by the caller's names.
      if (one?.accepted) accepted.set(one.accepted.taskid, id);
      else if (one) {
        // The abort makes the waiting start fail and answer false.
        one.upload.abort(new Error("user cancel"));
        this.imports.delete(id);
        stopped.push({ docid: "", taskid: "", status: 0 });
      }
    }
    // False when none of the ids was known. With one upload and one unknown id, the list holds a
    // single entry.
    if (accepted.size === 0) return stopped.length > 0 && stopped;
    try {
      // There is no await since the loop, so each entry is still there and accepted.
      const tasks = [...accepted.values()].map((id) => this.imports.get(id)!.accepted!);
      const cancel_tasks = tasks.map(({ docid, taskid }) => ({ docid, taskid }));
      const reply = await this.signIn.rest.post("disk/cancelimport", { vid: this.signIn.identity.vid, cancel_tasks });
      const { return_codes: ended = [] } = (reply?.body ?? {}) as { readonly return_codes?: readonly DocImportEnd[] };
      // Task ids are compared as text, in case the answer holds numbers. A status other than 0
      // leaves the entry in place for another try.
      for (const { taskid, status } of ended) if (status === 0) this.imports.delete(accepted.get(String(taskid)) ?? "");
      return [...ended, ...stopped];
    } catch (error) {
      this.log.error("cancelDocImport error", error);
      return false;
    }
  }
}
