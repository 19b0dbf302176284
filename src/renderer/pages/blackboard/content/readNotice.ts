import { PostKind, type BlackboardPost } from "@/common/contract/boardRecords";

/** The server's own grey line about what somebody has done. */
export const isControl = ({ contenttype }: BlackboardPost): boolean =>
  contenttype === PostKind.control || contenttype === PostKind.reactiveControl;

/** "陈思远，李文博加入了dez": who, and what. Names that have not come yet are missing. */
export const readNotice = (
  { content_tips_json }: BlackboardPost,
  people: Readonly<Record<string, { readonly name: string } | undefined>>,
): string =>
  (content_tips_json?.tipslist ?? [])
    .map(({ vid: [who], tips }) => (people[String(who)]?.name ?? "") + tips)
    .join("")
    .replace(/^，/, "");
