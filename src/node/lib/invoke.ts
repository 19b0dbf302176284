import type { MainServiceCalls } from "@/common/contract/mainService";
import type { Channel } from "@/common/ipc/Channel";
import { fromErrorRecord } from "@/common/ipc/errorRecord";
import { MsgType, type InvokeRequest, type InvokeResponse } from "@/common/ipc/MsgType";
import { Logger } from "@/common/logsink";

type Method = keyof MainServiceCalls;

/** Calls a function of the shell by name. Only with `needReply` does it wait for the result, and then without a time limit. */
export interface InvokeShell {
  <M extends Method>(
    method: M,
    params: Parameters<MainServiceCalls[M]>,
    needReply: true,
  ): Promise<Awaited<ReturnType<MainServiceCalls[M]>>>;
  <M extends Method>(method: M, params: Parameters<MainServiceCalls[M]>, needReply?: false): Promise<void>;
}

export function createInvokeShell(channel: Channel): InvokeShell {
  const log = new Logger("node/lib/invoke");
  const waiting = new Map<number, (response: InvokeResponse) => void>();
  let nextSeq = 0;

  channel.on<InvokeResponse>(MsgType.MSG_NODESVR_INVOKE_RESPONSE, (response) => {
    waiting.get(response.seq)?.(response);
    waiting.delete(response.seq);
  });

  const send = (request: InvokeRequest): void => {
    // Sent often, and of no interest in the log.
    if (request.method !== "mainService.broadcast") log.info(MsgType.MSG_NODESVR_INVOKE_REQUEST, request);
    channel.send(MsgType.MSG_NODESVR_INVOKE_REQUEST, request);
  };

  const ask = (method: Method, params: readonly unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const seq = nextSeq++;
      send({ method, params, seq });
      waiting.set(seq, ({ result, error }) => (error ? reject(fromErrorRecord(error)) : resolve(result)));
    });

  return (async (method: Method, params: readonly unknown[], needReply = false) =>
    needReply ? await ask(method, params) : send({ method, params })) as InvokeShell;
}
