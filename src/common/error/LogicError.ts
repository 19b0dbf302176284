import { cn } from "@/common/error/errorMsgConfig";

/** A failure known by its code alone; its message comes from the table. */
export class LogicError extends Error {
  override readonly name = "LogicError";
  readonly code?: number;

  constructor({ code }: { code?: number } = {}) {
    super((code !== undefined && cn.get(code)) || "操作出错");
    if (code !== undefined) this.code = code;
  }
}
