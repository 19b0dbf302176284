import type { Root } from "protobufjs";
import text from "@/proto/cgi_message_protobuf.proto?raw";

let schema: Promise<Root> | undefined;

/** The messages of the drive service that are no JSON. The library behind them is loaded with the first one. */
export const loadSchema = (): Promise<Root> =>
  (schema ??= import("protobufjs").then(({ default: protobuf }) => protobuf.parse(text, { keepCase: true }).root));
