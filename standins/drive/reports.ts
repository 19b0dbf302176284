import { memberEndpoint, type Endpoints } from "./endpoint";

/** For the company's operation log, which nobody reads here: the journal has them. */
export const reportEndpoints = (): Endpoints => ({
  "disk/reportadminlog": memberEndpoint(
    { vid: "id", corp_id: "id", log_type: "number", file_id: "text", doc_id: "text" },
    () => ({}),
  ),
  "disk/reportforward": memberEndpoint(
    { type: "number", doc_id: "text", doc_title: "text", vid: "id", share_code: "text" },
    () => ({}),
  ),
});
