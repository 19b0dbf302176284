import type { boardPage as sameKeys } from "@/common/texts/zh-TW/boardPage";

export const boardPage: Record<keyof typeof sameKeys, string> = {
  "{x}和{n}位团队外成员": "{x} and {n} from outside the team",
};
