import { loadSchema } from "@/proto/loadSchema";

/** The entries of a folder that are known here, as the server reads them in a request for its list. */
export async function encodeKnownIds(id: readonly string[]): Promise<string> {
  const message = (await loadSchema()).lookupType("IncrementalFileByDir");
  return Buffer.from(message.encode({ id }).finish()).toString("base64");
}
