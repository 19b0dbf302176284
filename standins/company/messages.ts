import { stringify } from "lossless-json";
import type { NotifyMessage } from "@/common/contract/notifyManager";
import { NotifyType } from "@/common/wire/notices";
import type { ByLanguage } from "../languages";
import type { Company } from "./company";
import type { Member } from "./directory";
import { send } from "./news";
import { nowS } from "./space";

/** Whatever is read in it, may stand there once for each language. */
type InLanguages<T> = T extends string | number ? T | ByLanguage<T> : { readonly [K in keyof T]: InLanguages<T[K]> };
type Content = InLanguages<Omit<NotifyMessage, "msg_id" | "msg_time">>;

export type KeptMessage = Content & { readonly msg_id: bigint; readonly msg_time: number };
/** Without a time it is written now. */
export type NewMessage = Content & { readonly msg_time?: number };

/** What the notification centre shows each member, by member id. */
export class Messages {
  private readonly lists = new Map<bigint, KeptMessage[]>();
  /** The number of messages that the member has read. */
  private readonly readCounts = new Map<bigint, number>();

  /** The oldest first. */
  of(vid: bigint): readonly KeptMessage[] {
    return this.lists.get(vid) ?? [];
  }

  add(vid: bigint, message: KeptMessage): void {
    this.lists.set(vid, [...this.of(vid), message]);
  }

  /** Changes what has been sent, whoever it was sent to; answers who they are. */
  change(id: (message: KeptMessage) => boolean, change: (message: KeptMessage) => KeptMessage): Array<[bigint, KeptMessage]> {
    return [...this.lists].flatMap(([vid, list]) => {
      const changed = list.filter(id).map(change);
      const byId = new Map(changed.map((message) => [message.msg_id, message]));
      if (changed.length > 0)
        this.lists.set(
          vid,
          list.map((message) => byId.get(message.msg_id) ?? message),
        );
      return changed.map((message): [bigint, KeptMessage] => [vid, message]);
    });
  }

  countUnread(vid: bigint): number {
    return this.of(vid).length - (this.readCounts.get(vid) ?? 0);
  }

  /** That one and all before it. */
  markRead(vid: bigint, id: bigint): void {
    const count = this.of(vid).findIndex(({ msg_id }) => msg_id === id) + 1;
    this.readCounts.set(vid, Math.max(count, this.readCounts.get(vid) ?? 0));
  }
}

/** Tells the member's clients that the message is new or has changed; without one, that some have been read. */
export function pushMessage(company: Company, vid: bigint, msg_id?: bigint): void {
  const to = company.member(vid);
  const msg_detail = stringify(msg_id === undefined ? {} : { msg_id });
  if (to) send(company, to, { notify_type: NotifyType.notifyCenter, corp_id: company.id, msg_detail });
}

/** Writes to the member, who may be of a partner's company; answers the message's id. */
export function writeMessage(company: Company, { vid }: Member, message: NewMessage): bigint {
  const home = company.homeOf({ to: "member", id: vid }) ?? company;
  const msg_id = BigInt(home.newId());
  home.messages.add(vid, { msg_time: nowS(), ...message, msg_id });
  pushMessage(home, vid, msg_id);
  return msg_id;
}
