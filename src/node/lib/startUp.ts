import type { PortRange } from "@/node/service/plugin/FileExplorerPluginServer";
import type { PathRecord } from "@/node/shellapp";

/** What the parent process says when it starts the local service. */
type StartUp = {
  readonly paths: PathRecord;
  /** Every call over HTTP must carry it. */
  readonly token: string;
  /** For the plug-in of the system's file explorer, which tries them all. */
  readonly plugInPorts: PortRange;
  readonly forkStartTime: number;
  readonly shellStartTime: number;
};

/**
 * Paths and times come as JSON arguments. The token comes in the environment, because arguments can be read by every user
 * of the machine; from the arguments it is taken for parents that hand it over there.
 */
export function readStartUp(argv: readonly string[], env: NodeJS.ProcessEnv): StartUp {
  const paths = JSON.parse(argv[2] ?? "") as PathRecord;
  const { httpIpcToken, ...times } = JSON.parse(argv[3] ?? "") as Omit<StartUp, "paths"> & { httpIpcToken?: number };
  const token = httpIpcToken ?? env["NODE_HTTP_IPC_TOKEN"];
  delete env["NODE_HTTP_IPC_TOKEN"]; // what this process starts has no use for it
  if (!token) throw new Error("started without a token");
  const { NODE_GRPC_MIN_PROT: lowest, NODE_GRPC_MAX_PROT: highest = lowest } = env;
  const plugInPorts = { lowest: Number(lowest), highest: Number(highest) };
  return { ...times, paths, token: String(token), plugInPorts };
}
