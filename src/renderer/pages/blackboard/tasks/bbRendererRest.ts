import type { InjectionKey } from "vue";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { TaskRequests } from "@/common/contract/taskRecords";
import { encodeForm } from "@/common/encodeForm";
import { boardPath, endedSession } from "@/common/wire/boards";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useForPage } from "@/renderer/platform/useForPage";

type Reply = { readonly head: { readonly ret: number }; readonly body: unknown };

/** Answers the `body` of the reply. */
export type TaskRequest = <Cgi extends keyof TaskRequests>(
  cgi: Cgi,
  ...params: Parameters<TaskRequests[Cgi]>
) => Promise<ReturnType<TaskRequests[Cgi]>>;

/** The board server has answered, and not as wanted. */
export class BoardRefusal extends Error {
  readonly head: Reply["head"];
  readonly body: unknown;

  constructor({ head, body }: Reply) {
    super(`the board server answered ${head.ret}`);
    this.head = head;
    this.body = body;
  }
}

const timeoutMs = 10_000;
/** In a row. After the last one a session that has ended is a failure, for a minute. */
const mostSignIns = 10;
const signInRestMs = 60_000;

const logger = new Logger("renderer/blackboard/bbRendererRest");

/** The requests that pages send to the board server by themselves. The shell adds the session. */
export function createBBRendererRest(road: { readonly serverBase: () => string; readonly loginBoard: () => Promise<unknown> }) {
  let signIn: Promise<unknown> | undefined;
  let signInCount = 0;
  let lastSignInAt = 0;

  /** All that wait at the same time wait for the same one. */
  const renewSession = (): Promise<unknown> => (signIn ??= road.loginBoard().finally(() => (signIn = undefined)));

  async function post(path: string, form: string): Promise<Reply> {
    const response = await fetch(road.serverBase() + path, {
      method: "POST",
      body: form,
      headers: { "content-type": "application/x-www-form-urlencoded" },
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) throw new Error(`http,${response.status}`);
    const reply = readReply(await response.text());
    if (!reply?.head) throw new Error("response has no head param");
    return reply;
  }

  const request: TaskRequest = async (cgi, ...[params]) => {
    const form = encodeForm(params);
    for (;;) {
      // What people write stays out of the log.
      logger.info("rest request:", cgi);
      const reply = await post(boardPath(cgi), form).catch((error: unknown) => {
        logger.error("rest error:", cgi, error);
        throw error;
      });
      logger.info("rest response:", cgi, reply.head.ret);
      if (reply.head.ret === 0) {
        signInCount = 0;
        return reply.body as never;
      }
      if (!endedSession.includes(reply.head.ret)) throw new BoardRefusal(reply);

      if (Date.now() - lastSignInAt > signInRestMs) signInCount = 0;
      if (signInCount === mostSignIns) throw new BoardRefusal(reply);
      lastSignInAt = Date.now();
      logger.info("session timeout, waitUtilLogin, retryCount=", ++signInCount);
      await renewSession();
    }
  };
  return { request };
}

function readReply(text: string): Reply | undefined {
  try {
    return parseWithTextIds(text) as Reply;
  } catch (error) {
    logger.error("parse rsp error:", error);
    return undefined;
  }
}

/** In its place tests and samples give what answers by itself. */
export const taskRequestKey: InjectionKey<TaskRequest> = Symbol("taskRequest");

/** The page's one way to the board server: all that use it wait for the same sign-in. */
export function useTaskRequest(): TaskRequest {
  const { Api, Logic } = usePlatform();
  const road = { serverBase: () => Logic.serverBase, loginBoard: () => Api.blackboardLogin() };
  return useForPage(taskRequestKey, () => createBBRendererRest(road).request);
}
