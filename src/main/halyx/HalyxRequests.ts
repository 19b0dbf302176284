import { ErrorCode } from "@/common/error/errorMsgConfig";
import { Logger } from "@/common/logsink";
import type { HalyxTransport, LinkRecord } from "@/main/halyx/HalyxSocket";

export type RequestOptions = {
  /** Of each send; 0 waits for as long as Halyx runs. */
  readonly timeout?: number;
  /** How often the request is sent at most; it is sent once in any case. */
  readonly retryNum?: number;
  /** When false nobody waits for an answer: the request is done once Halyx has it. */
  readonly needCallback?: boolean;
};

const isRecord = (reply: unknown): boolean => typeof reply === "object" && reply !== null;

/** No answer comes to what was never sent: Halyx gets a moment to start, and the member no long wait. */
const unsentPauseMs = 300;

const halyxGone = (message: string): Error => Object.assign(new Error(message), { code: ErrorCode.HalyxGone });

/** Asks Halyx, and finds each answer among all that it says. */
export class HalyxRequests {
  protected readonly log = new Logger("HalyxRequests");

  constructor(protected readonly transport: HalyxTransport) {}

  /** One request; the reply is the whole record of Halyx. */
  winEventPromise<R extends object>(
    name: string,
    fields: LinkRecord,
    { timeout = 0, retryNum = 2, needCallback = true }: RequestOptions = {},
  ): Promise<R> {
    const record = { ...fields, send_pipe: "halyx", ac_id: Math.random().toString(36).slice(2) };
    this.log.info(name, record);
    return new Promise<R>((resolve, reject) => {
      const startMs = Date.now();
      let sends = 0;
      let hasLeft = false;
      let timer: NodeJS.Timeout | undefined;
      const stop = (): void => {
        clearTimeout(timer);
        for (const off of [offSuccess, offFailure, offLink]) off();
      };
      const offSuccess = this.transport.on<R>(`${name}-${record.ac_id}`, (reply) => {
        stop();
        this.log.info(`${name} costedTime ${Date.now() - startMs}`);
        resolve(isRecord(reply) ? reply : ({} as R));
      });
      const offFailure = this.transport.on(`${name}-${record.ac_id}-error`, (reason) => {
        stop();
        reject(new Error(typeof reason === "string" ? reason : JSON.stringify(reason)));
      });
      const offLink = this.transport.onLink((isUp) => {
        if (isUp || !hasLeft || timeout > 0) return;
        stop();
        reject(halyxGone("Halyx has ended before its answer"));
      });
      const send = (): void => {
        sends++;
        if (timeout > 0) timer = setTimeout(expire, timeout);
        this.transport.send(name, record).then(
          () => {
            hasLeft = true;
            if (needCallback) return;
            stop();
            resolve({} as R);
          },
          (error: unknown) => {
            this.log.error(`${name} could not be sent`, error);
            clearTimeout(timer);
            timer = setTimeout(expire, unsentPauseMs);
          },
        );
      };
      const expire = (): void => {
        if (sends < retryNum) return send();
        stop();
        reject(hasLeft ? new Error("error: time out") : halyxGone("error: time out"));
      };
      send();
    });
  }
}
