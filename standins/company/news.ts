import type { Company } from "./company";
import type { Member } from "./directory";
import type { Place } from "./space";

/** What somebody has done, as the others hear of it. */
export type News = {
  /** That of the drive when absent. */
  readonly notifyType?: number;
  /** A `NoticeType`. */
  readonly type: number;
  readonly by: bigint;
  /** Nothing when it is about the company. */
  readonly place?: Place;
  readonly reaches: (member: Member) => boolean;
  /** What notices say of the file. */
  readonly file?: object;
  /** What they say besides. */
  readonly more?: object;
};

type Listener = {
  readonly tell: (news: News) => void;
  /** Any notice, for one member alone. */
  readonly send: (to: Member, notice: object) => void;
};

/** Who listens is no part of what a company remembers. */
const listeners = new WeakMap<Company, Listener>();

export const followNews = (company: Company, listener: Listener): void => void listeners.set(company, listener);
export const tell = (company: Company, news: News): void => listeners.get(company)?.tell(news);
export const send = (company: Company, to: Member, notice: object): void => listeners.get(company)?.send(to, notice);

/** Whose directory has changed since this turn began. */
const waiting = new Set<Company>();

/** Thousands of changes in one go are one piece of news. */
export function tellSoon(company: Company, news: News): void {
  if (waiting.has(company)) return;
  waiting.add(company);
  setImmediate(() => {
    waiting.delete(company);
    tell(company, news);
  });
}
