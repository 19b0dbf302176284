import { outOfSession } from "@/common/wire/session";
import type { ClientReport } from "@/common/wire/reports";
import { Refusal } from "../company/refusal";
import { memberEndpoint, openEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood } from "./form";

const kinds: ReadonlySet<string> = new Set(["oss", "ossNoAuth", "moniter", "moniterNoAuth"] satisfies ClientReport["kind"][]);

/** For the company's operation log, usage figures and fault-finding, which nobody reads here: the journal has them. */
export const reportEndpoints = (): Endpoints => ({
  "disk/reportadminlog": memberEndpoint(
    { vid: "id", corp_id: "id", log_type: "number", file_id: "text", doc_id: "text" },
    () => ({}),
  ),
  "disk/reportforward": memberEndpoint(
    { type: "number", doc_id: "text", doc_title: "text", vid: "id", share_code: "text" },
    () => ({}),
  ),
  "disk/clientreport": openEndpoint({ items: "text" }, ({ items = "" }, session) => {
    const reports = JSON.parse(items) as readonly ClientReport[];
    if (!reports.every(({ kind, record, time }) => kinds.has(kind) && typeof record === "object" && time > 0))
      throw new Refusal(notUnderstood, "no list of reports");
    if (!session && !reports.every(({ kind }) => kind.endsWith("NoAuth"))) throw new Refusal(outOfSession, "no valid session");
    return { body: {} };
  }),
});
