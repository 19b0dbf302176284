import { loadSchema } from "@/proto/loadSchema";
import type { NodePatch } from "@/node/service/party/sortPatches";

type NodeData = { readonly patch_list: readonly NodePatch[]; readonly delay_second: number };

/** Bytes that are decoded at once, and a little more: a message is never cut inside a node. */
const partBytes = 2 * 1024 ** 2;

/** Reads a binary reply part by part, so that a large company's takes little memory. Long integers are decimal text. */
export async function* readNodeData(
  bytes: Buffer,
  message: "HXCORPLOGIC.GetArchNodeDataRsp" | "ArchNodeData",
): AsyncGenerator<NodeData> {
  const [schema, { default: protobuf }] = await Promise.all([loadSchema(), import("protobufjs")]);
  const type = schema.lookupType(message);
  const reader = protobuf.Reader.create(bytes);
  while (reader.pos < reader.len) {
    const from = reader.pos;
    while (reader.pos < reader.len && reader.pos - from < partBytes) reader.skipType(reader.uint32() & 7);
    yield type.toObject(type.decode(bytes.subarray(from, reader.pos)), { longs: String, defaults: true }) as NodeData;
  }
}
