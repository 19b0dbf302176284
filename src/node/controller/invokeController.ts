/*
 * Takes a call by name, runs the member of the service that the call table allows, and writes the
 * outcome as a reply envelope. `index` counts and logs the call, `answer` checks the token, parses
 * the arguments, finds the member and runs it, and whatever is thrown on the way becomes an
 * `InvokeError` before it is sent. Functions marked `isAwaitedAtEnd` are kept in a set while they
 * run and are waited for, so that `finishChanges` can hold until they have settled.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { CallRules } from "@/common/contract/call";
import { callTable } from "@/common/contract/calls";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { LogicError } from "@/common/error/LogicError";
import { InvokeError, outcomeUnknown } from "@/common/invoke/Error";
import { Logger } from "@/common/logsink";
import { outsideText } from "@/common/logsink/outsideText";
import { wasHeard } from "@/common/node/exchange";
import { checkSession, sendJSON, type CallFields, type CallTiming } from "@/node/controller/baseController";
import { RefusedRequest } from "@/node/controller/RefusedRequest";
import type { FindService } from "@/node/service/findService";

/**
 * Failures, and members that are plain values, come without a timing.
 */
type Answer = { readonly result: unknown; readonly timing?: CallTiming };

const log = new Logger("node/controller/invokeController");

/** `POST /invoke`: calls a function of a service by name. */
export class InvokeController {
  /**
   * Keys are names of the call table only, so made-up names can't make it grow.
   */
  private readonly requests = new Map<string, number>();
  private readonly changes = new Set<Promise<unknown>>();

  constructor(
    private readonly findService: FindService,
    private readonly token: string,
    private readonly table: ReadonlyMap<string, CallRules> = callTable,
  ) {}

  /** How often each function of the call table was asked for since the process began, whatever came of it. */
  getRenderRequestMap(): ReadonlyMap<string, number> {
    return this.requests;
  }

  /** Done when no change is under way that the member takes for done. */
  async finishChanges(): Promise<void> {
    // `allSettled` sees only the promises present when it is called, hence the loop for those
    // added meanwhile. It doesn't reject when a change fails.
    while (this.changes.size > 0) await Promise.allSettled(this.changes);
  }

  /** Long bodies are only read when the head of the request has the token already. */
  isTokenShown({ headers }: IncomingMessage): boolean {
    return headers.authorization === `Bearer ${this.token}`;
  }

  /** Browsers ask before they send a header that a form could not have. */
  allowToken(response: ServerResponse): void {
    response.writeHead(204, {
      "access-control-allow-origin": "*",
      "access-control-allow-headers": "Authorization",
      "access-control-max-age": "7200",
    });
    response.end();
  }

  /**
   * Sent with status 200 like other replies; the session code in `head.ret` tells the caller.
   */
  refuseToken(response: ServerResponse): void {
    sendJSON(response, {}, outOfSession());
  }

  /**
   * Rejects only when there is no method name; other failures of the call travel in the envelope.
   */
  async index(fields: CallFields, response: ServerResponse): Promise<void> {
    const arrivedAt = Date.now();
    const { method, params, requestTime, withoutRemoteAwait } = fields;
    if (typeof method !== "string") throw new RefusedRequest(500, "no method");
    // "a.b.c" is looked up, counted and called as "a.b".
    const name = method.split(".", 2).join("."); // further pieces mean nothing
    const rules = this.table.get(name);
    if (rules) this.requests.set(name, (this.requests.get(name) ?? 0) + 1);
    // The log line is written before the token is checked, so arguments of secret functions have
    // to be masked here already.
    const shownParams = rules?.secret ? "***" : outsideText(params);
    log.info(
      `invoke ${outsideText(method)} ${shownParams} ${outsideText(requestTime)} await[${outsideText(withoutRemoteAwait)}]`,
    );

    // `answer` is async, so what it throws synchronously, such as a wrong token or bad arguments,
    // arrives here as a rejection too.
    const { result, timing } = await this.answer(name, fields, arrivedAt).catch((raised: unknown): Answer => {
      log.debug(`${name} failed`, raised);
      return { result: asInvokeError(raised, rules) };
    });
    // `sendJSON` turns the whole reply into text before it writes the head. A result that can't be
    // turned into text therefore throws while nothing has been sent, and an error can still be
    // answered.
    try {
      sendJSON(response, fields, result, timing, rules?.hasRows);
    } catch (error) {
      sendJSON(response, fields, new InvokeError((error as Error).message, { code: ErrorCode.JsonStringfyResultError }));
    }
  }

  private async answer(name: string, fields: CallFields, arrivedAt: number): Promise<Answer> {
    // Comes first, so that without the token nothing is parsed, looked up or run.
    if (!checkSession(fields, this.token)) throw outOfSession();
    const args = parseArguments(fields.params);
    const { service, member } = this.find(name);
    // A member that is an object rather than a function, for instance, is the answer itself, and
    // the arguments go unused.
    if (typeof member !== "function" && member) return { result: member };

    // The service is passed as `this`, which its methods would otherwise lose.
    const running: unknown = Reflect.apply(member as () => unknown, service, args);
    const requestCostedTime = arrivedAt - Number(fields.requestTime);
    // A function, because the handling time ends only when it is called: at once for calls nobody
    // waits for, after the result for others.
    const timing = (): CallTiming => ({ requestCostedTime, handleCostedTime: Date.now() - arrivedAt });
    if (fields.withoutRemoteAwait) {
      // Without this catch a late failure would be an unhandled rejection. `Promise.resolve` lets
      // plain return values through as well.
      Promise.resolve(running).catch((error: unknown) => log.error(`${name} failed, nobody waits for it`, error));
      return { result: undefined, timing: timing() };
    }
    const result = await (this.table.get(name)?.isAwaitedAtEnd ? this.follow(running) : running);
    // Services may return an error instead of throwing it; both end as a failed call.
    if (result instanceof Error) throw result instanceof LogicError ? withCode(result) : result;
    return { result, timing: timing() };
  }

  /**
   * Registers the promise before the first await, so `finishChanges` sees it from the moment the
   * call has started.
   */
  private async follow(running: unknown): Promise<unknown> {
    const change = Promise.resolve(running);
    this.changes.add(change);
    try {
      return await change;
    } finally {
      // Also after a failure: a settled promise left in the set would keep `finishChanges` looping
      // for ever.
      this.changes.delete(change);
    }
  }

  /** Only what the call table names is reached: neither private fields nor inherited names. */
  private find(name: string): { readonly service: object; readonly member: unknown } {
    const [serviceName = "", memberName = ""] = name.split(".");
    const isNamed = this.table.has(name);
    const service = isNamed ? this.findService(serviceName, memberName) : undefined;
    const member = (service as Readonly<Record<string, unknown>> | undefined)?.[memberName];
    if (service && member !== undefined && member !== null) return { service, member };
    // Tells a wrong member from a wrong service. If the table holds only "a.b", then "a.c" gets
    // the method error and "x.y" the module error. The point in the prefix keeps "a" from matching
    // "ab.c".
    if (service || (!isNamed && [...this.table.keys()].some((known) => known.startsWith(`${serviceName}.`)))) {
      const message = `'${memberName}' of '${serviceName}' can't be called, please check the call table`;
      throw new InvokeError(message, { code: ErrorCode.MethodNameError });
    }
    const message = `Services['${serviceName}' is not registered, please check you code in 'src/node/service/index`;
    throw new InvokeError(message, { code: ErrorCode.ModuleNameError });
  }
}

const outOfSession = (): InvokeError => new InvokeError("out session", { code: ErrorCode.OutSession });

/**
 * Missing params mean no arguments. A null in the list becomes undefined, so default parameters
 * apply; nulls deeper inside stay: [1,null,{"x":null}] gives 1, undefined and {"x":null}.
 */
function parseArguments(params?: string): readonly unknown[] {
  if (params === undefined) return [];
  try {
    const args: unknown = JSON.parse(params);
    // JSON has no other way to leave out an argument.
    if (Array.isArray(args)) return args.map((arg: unknown) => arg ?? undefined);
  } catch (error) {
    throw new InvokeError((error as Error).message, { code: ErrorCode.JsonParseParamsError });
  }
  // Reached by valid JSON that is not a list, such as "{}".
  throw new InvokeError("params must be a list", { code: ErrorCode.JsonParseParamsError });
}

/**
 * The code of a `LogicError` is kept; one without a code counts as a service error.
 */
const withCode = ({ message, code = ErrorCode.ServiceError }: LogicError): InvokeError => new InvokeError(message, { code });

/** A failure keeps its own `ret`, which callers act upon. Who has changed something hears when that may have been done all the same. */
function asInvokeError(raised: unknown, rules: CallRules = {}): InvokeError {
  if (raised instanceof InvokeError) return raised;
  if ((rules.isOnce || rules.isAwaitedAtEnd) && wasHeard(raised)) return outcomeUnknown();
  const { ret, message } = (raised ?? {}) as { readonly ret?: unknown; readonly message?: unknown };
  // A `ret` that is missing, not numeric or 0 becomes the service error, since 0 would read as
  // success in the envelope.
  return new InvokeError(String(message ?? raised), { code: Number(ret) || ErrorCode.ServiceError });
}
