import { PostFlag, type BlackboardPost } from "@/common/contract/boardRecords";

/** A post of which nothing is left to be seen: what was deleted still stands above its replies. */
export const isGone = ({ flag, feature }: BlackboardPost): boolean => flag === PostFlag.DELETE_FLAG && !feature?.replynums;
