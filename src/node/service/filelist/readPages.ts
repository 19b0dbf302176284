import { Logger } from "@/common/logsink";
import type { TimingLogger } from "@/common/TimingLogger";
import type { Vorlix_NewFileMgrRsp } from "@/node/model/logic_model/disk";

const log = new Logger("node/service/readPages");

/** So many times the same page may fail, one after the other. */
const attempts = 3;

/** A list that gets no further is over, whatever the server says. */
const mostStalls = 3;

type PageReader = {
  readonly ask: (seq: number) => Promise<Vorlix_NewFileMgrRsp>;
  /** When it fails, the page is asked for again. */
  readonly save: (page: Vorlix_NewFileMgrRsp) => Promise<void>;
  readonly isLast: (page: Vorlix_NewFileMgrRsp, sentSeq: number) => boolean;
  /** Asks for the next page while one is saved. What is asked must not depend on what was saved. */
  readonly isAhead?: boolean;
  readonly timer: TimingLogger;
};

/** Reads a list from `seq` to its end and answers where the next listing goes on. */
export async function readPages(seq: number, { ask, save, isLast, isAhead, timer }: PageReader): Promise<number> {
  let next: Promise<Vorlix_NewFileMgrRsp> | undefined;
  for (let failures = 0, stalls = 0, sent = seq; ;) {
    try {
      const page = await (next ?? ask(sent));
      next = undefined;
      timer.addSplit(`cgi page detail, reqSequence[${sent}], respSequence[${page.seq}] respCount = ${page.files.length}`);
      if (page.seq <= sent) stalls++;
      const isEnd = isLast(page, sent) || stalls === mostStalls;
      if (isAhead && !isEnd) {
        next = ask(page.seq);
        next.catch(() => {}); // told in its turn
      }
      await save(page);
      if (isEnd) return page.seq;
      [failures, sent] = [0, page.seq];
    } catch (error) {
      next = undefined;
      log.error("_fetchFiles error ", error);
      if (++failures < attempts) continue;
      timer.dumpToLog();
      throw error;
    }
  }
}
