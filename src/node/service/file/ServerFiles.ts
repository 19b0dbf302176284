/*
 * Sends file requests to the drive server with the `vid` and `rest` of the sign-in put in, and
 * keeps nothing between calls. Copy and move go through `manage` and only start a task: its id
 * goes to `finishTask`, which asks until the server says it is finished. A refusal for want of
 * rights becomes a PermissionError in both of these, so callers can tell it by its class, while
 * the two create methods pass errors on as they come.
 */
import { setTimeout as pause } from "node:timers/promises";
import { Logger } from "@/common/logsink";
import { Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import {
  disk,
  Vorlix_CreateDocByTplReq,
  Vorlix_FileCreateReq,
  Vorlix_NewFileMgrReq,
  Vorlix_QueryTaskResultReq,
  type Vorlix_FileCreateRsp,
  type Vorlix_NewFileMgrRsp,
  type Vorlix_QueryTaskResultRsp,
} from "@/node/model/logic_model/disk";
import { PermissionError } from "@/node/service/file/PermissionError";
import type { SignIn } from "@/node/service/login/SignIn";
import { HttpError } from "@/node/service/rest/HttpError";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

/**
 * Also handed to the retries: 120 of them at 500 ms make the 60 seconds named below, so a change
 * here changes that minute, too.
 */
const askAgainMs = 500;
/** The task goes on while the network is away: only after a minute of that nobody knows what has become of it. */
const mostLostQuestions = 120;

type Request = { readonly corp_id: string } & Partial<Vorlix_NewFileMgrReq>;
/**
 * Copy and move can't do without these fields, so the compiler asks for them here, while a plain
 * Request may leave them out.
 */
type Target = Required<Pick<Vorlix_NewFileMgrReq, "file_ids" | "father_id" | "space_id">> & { readonly corp_id: string };

/** What the drive server does with files for the signed-in member. */
export class ServerFiles {
  private readonly log = new Logger("FileOperator");

  constructor(private readonly signIn: Pick<SignIn, "vid" | "rest" | "signal">) {}

  async manage(request: Request): Promise<Vorlix_NewFileMgrRsp> {
    const { vid, rest } = this.signIn;
    try {
      // `vid` stands after the spread, so a request can't bring another member's.
      return await disk.newfilemgr(rest, new Vorlix_NewFileMgrReq({ ...request, vid }));
    } catch (error) {
      if (error instanceof HttpError && error.ret === DriveResult.notAllowed) throw new PermissionError(error.message, error);
      throw error;
    }
  }

  create(request: Partial<Vorlix_FileCreateReq>): Promise<Vorlix_FileCreateRsp> {
    const { vid, rest } = this.signIn;
    // Whole seconds here, while move and copy send milliseconds.
    return disk.filecreate(rest, new Vorlix_FileCreateReq({ ...request, vid, timestamp: nowS() }));
  }

  createFromTemplate(request: Partial<Vorlix_CreateDocByTplReq>): Promise<Vorlix_FileCreateRsp> {
    const { vid, rest } = this.signIn;
    return disk.createDocByDocTpl(rest, new Vorlix_CreateDocByTplReq({ ...request, vid, timestamp: nowS() }));
  }

  /** Goes on at the server when it takes long. */
  async move(target: Target, replace: boolean): Promise<Vorlix_QueryTaskResultRsp> {
    const timestamp = Date.now();
    const { task_id: id } = await this.manage({ ...target, func: Func.kFileMove, async: true, timestamp, replace });
    return this.finishTask(id, "Move", target.corp_id);
  }

  async copy(
    target: Target,
    replace?: true,
  ): Promise<{ readonly reply: Vorlix_NewFileMgrRsp; readonly task: Vorlix_QueryTaskResultRsp }> {
    const timestamp = Date.now();
    // Without `replace` the spread adds nothing and the field is not set at all; move sets it even
    // when it is false.
    const reply = await this.manage({ ...target, func: Func.kFileCopy, async: true, timestamp, ...(replace && { replace }) });
    return { reply, task: await this.finishTask(reply.task_id, "Copy", target.corp_id) };
  }

  /** As long as the server needs, but no longer than the member is signed in. */
  private async finishTask(taskId: string, name: "Copy" | "Move", corpId: string): Promise<Vorlix_QueryTaskResultRsp> {
    const { vid, rest, signal } = this.signIn;
    const request = new Vorlix_QueryTaskResultReq({ vid, corp_id: corpId, task_id: taskId });
    for (;;) {
      // Each round starts a new count of lost questions, so one answer from the server is enough
      // to begin the minute again.
      const reply = await retryHttpRequest(() => disk.querytaskresult(rest, request), mostLostQuestions, askAgainMs);
      const { finish, err_code: ret } = reply;
      // `err_code` counts only once `finish` is set; until then the loop goes on whatever it says.
      if (finish && ret === 0) return reply;
      if (finish) {
        this.log.error(`${name.toLowerCase()} fail by cgi errorCode ${ret}`);
        const Refusal = ret === DriveResult.notAllowed ? PermissionError : HttpError;
        // A copy that ends with code 7 gives the message "CopyFail_CGI_7".
        throw new Refusal(`${name}Fail_CGI_${ret}`, { ret, url: "disk/querytaskresult" });
      }
      this.log.info(`the server is still at task ${taskId}`);
      // The loop has no limit of its own for a task that goes on: an aborted signal makes this
      // wait reject, and that ends it.
      await pause(askAgainMs, undefined, { signal });
    }
  }
}

/**
 * Rounded down: 1999 ms give 1.
 */
const nowS = (): number => Math.floor(Date.now() / 1000);
