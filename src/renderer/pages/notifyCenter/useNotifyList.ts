import { shallowRef } from "vue";
import type { NotifyList, NotifyMessage, NotifyQuery } from "@/common/contract/notifyManager";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useRetries } from "@/renderer/platform/useRetries";

const pageSize = 20;

/** The id that a notice names: of a message that is new or has changed. */
function idIn(notice: string): string {
  try {
    return String((JSON.parse(notice) as { readonly msg_id?: string | number }).msg_id ?? "");
  } catch {
    return "";
  }
}

/** The member's messages, the oldest first, from the newest back to where the member has scrolled. */
export function useNotifyList() {
  const { Api, EventsCenter } = usePlatform();
  const logger = new Logger("renderer/notifyCenter");

  const items = shallowRef<readonly NotifyMessage[]>([]);
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  /** How many were unread when the window opened. */
  const unreadAtFirst = shallowRef(0);
  const hasOlder = shallowRef(false);
  const olderState = shallowRef<"ready" | "loading" | "failed">("ready");
  /** Something was missed. */
  const isBehind = shallowRef(false);

  async function ask(query: NotifyQuery): Promise<NotifyList> {
    const list = await Api.getNotifyCenterList(query);
    if (!list) throw new Error("the question was called off");
    return { ...list, has_more: list.has_more && list.items.length > 0 }; // else who asks on until the end would never stop
  }

  /** One request after the other: each answer meets the list as the one before has left it. */
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const answer = last.then(work);
    last = answer.catch(() => {});
    return answer;
  }

  const load = (): Promise<void> =>
    inTurn(async () => {
      try {
        const { items: newest, has_more, unread } = await ask({ limit: pageSize });
        [items.value, hasOlder.value, unreadAtFirst.value, state.value] = [newest, has_more, unread, "ready"];
      } catch (error) {
        logger.warn("no messages can be had", error);
        state.value = "failed";
      }
    });

  async function readOlder(limit: number): Promise<boolean> {
    olderState.value = "loading";
    try {
      await inTurn(async () => {
        const { items: older, has_more } = await ask({ before: items.value[0]?.msg_id, limit: Math.max(limit, pageSize) });
        [items.value, hasOlder.value] = [[...older, ...items.value], has_more];
      });
      olderState.value = "ready";
    } catch (error) {
      logger.warn("older messages can't be had", error);
      olderState.value = "failed";
    }
    return olderState.value === "ready";
  }
  let reading: Promise<boolean> | undefined;
  /** At least so many, unless some are on their way. Answers whether any have come. */
  function loadOlder(limit = pageSize): Promise<boolean> {
    reading ??= readOlder(limit).finally(() => (reading = undefined));
    return reading;
  }

  /** All that is in the list, and what has come since. */
  const readAgain = (): Promise<void> =>
    inTurn(async () => {
      if (state.value !== "ready") return;
      const limit = Math.max(items.value.length, pageSize);
      const oldest = items.value[0]?.msg_id;
      let { items: read, has_more } = await ask({ limit });
      while (has_more && oldest && !read.some(({ msg_id }) => msg_id === oldest)) {
        const older = await ask({ before: read[0]?.msg_id, limit });
        [read, has_more] = [[...older.items, ...read], older.has_more];
      }
      [items.value, hasOlder.value, isBehind.value] = [read, has_more, false];
    }).catch((error: unknown) => {
      logger.warn("messages may be missing", error);
      isBehind.value = true;
    });

  const changed = new Set<string>();
  async function readChanged(): Promise<void> {
    const ids = [...changed];
    changed.clear();
    if (ids.length === 0) return;
    const answer = await ask({ ids }).catch((error: unknown) => {
      isBehind.value = true;
      throw error;
    });
    const read = new Map(answer.items.map((item) => [item.msg_id, item]));
    const known = items.value.map((item) => read.get(item.msg_id) ?? item);
    for (const { msg_id } of known) read.delete(msg_id);
    // What has changed further back is read when the member gets there.
    const since = hasOlder.value ? (known[0]?.msg_time ?? 0) : 0;
    items.value = [...known, ...[...read.values()].filter(({ msg_time }) => msg_time >= since)];
  }

  /** After the member has answered a request for access, or tried to. */
  async function updateOperationMessageByTaskId(taskId: string): Promise<void> {
    const message = items.value.find(({ share_apply_card: card }) => card?.task_id === taskId);
    if (message) changed.add(message.msg_id);
    await inTurn(readChanged);
  }

  useShellEvent(EventsCenter.notifyCenterNotice, (_event, { msg_detail: detail }) => {
    const id = idIn(detail);
    if (!id) return;
    changed.add(id);
    inTurn(readChanged).catch(() => {}); // logged by the client, and made good by reading all of it again
  });
  useShellEvent(EventsCenter.noticesConnected, () => void readAgain());
  useRetries(() => state.value === "failed", load);
  useRetries(() => isBehind.value, readAgain);
  void load();

  return { items, state, unreadAtFirst, hasOlder, olderState, load, loadOlder, updateOperationMessageByTaskId };
}
