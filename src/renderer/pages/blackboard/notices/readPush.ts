import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { WindowMessages } from "@/common/constants/windowMessages";
import { boardPushes, type BlackboardNotice, type BoardPush } from "@/common/wire/boards";

type Push = Parameters<WindowMessages["receiveBlackboardNoticeInfo"]>[0];
type ReadPush = { readonly type: BoardPush; readonly notice: Omit<BlackboardNotice, "type"> };

/** Nothing when it is no message. Fails for one that can't be read, or is of a kind that nobody knows. */
export function readPush({ "blackboard-message": message }: Push): ReadPush | undefined {
  if (!message) return undefined;
  const bytes = Uint8Array.from(atob(message), (sign) => sign.codePointAt(0)!);
  const { msg } = parseWithTextIds(new TextDecoder().decode(bytes)) as { readonly msg: BlackboardNotice };
  const { type, ...notice } = msg;
  const known = boardPushes[type];
  if (!known) throw new Error(`no push is known by ${String(type)}`);
  // Short ids arrive as numbers.
  const texts = Object.fromEntries(
    (["blackid", "postid", "replyid"] as const).flatMap((id) => (notice[id] === undefined ? [] : [[id, String(notice[id])]])),
  );
  return { type: known, notice: { ...notice, ...texts } };
}
