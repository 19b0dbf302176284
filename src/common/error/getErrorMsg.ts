import { cn } from "@/common/error/errorMsgConfig";

type FailureText = {
  readonly errCode?: number | null;
  readonly errMsg?: string | null;
  readonly page?: string | null;
  readonly defaultDesc?: string;
};

/** The text to show for a failure. Pages that name themselves have no texts of their own in the table. */
export function getErrorMsg({ errCode = null, errMsg = null, page = null, defaultDesc = "" }: FailureText): string {
  if (page) return defaultDesc;
  return errMsg || (errCode !== null && cn.get(errCode)) || defaultDesc;
}
