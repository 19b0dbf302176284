import { promisify } from "node:util";
import type { Server } from "@grpc/grpc-js";
import type { Cleanup } from "@/common/cleanup";
import { Logger } from "@/common/logsink";
import { FinderExtension } from "@/node/service/plugin/FinderExtension";
import type { PluginService } from "@/node/service/plugin/PluginService";
import { loadFileService } from "@/node/service/plugin/protocol";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import type { LateServer } from "@/node/service";

/** The plug-in tries them all. */
export type PortRange = { readonly lowest: number; readonly highest: number };

type Parts = {
  readonly ports: PortRange;
  readonly service: PluginService;
  readonly shell: Pick<ShellManager, "run">;
  readonly cleanup: Cleanup;
  readonly platform?: NodeJS.Platform;
};

/** Where the plug-in of the system's file explorer reaches the local service. */
export class FileExplorerPluginServer implements LateServer {
  private readonly log = new Logger("node/service/FileExplorerPluginServer");
  private address = "";

  constructor(private readonly parts: Parts) {}

  /** Without a free port the plug-in shows nothing, and all else works. */
  async start(): Promise<void> {
    if (this.address) {
      this.log.warn(
        `FileExplorerPluginServer:start, already started on ${this.address}, you should call method start() only once`,
      );
      return;
    }
    const { service, shell, cleanup, platform = process.platform } = this.parts;
    const { grpc, FileService } = await loadFileService();
    const server = new grpc.Server();
    cleanup.add(() => server.forceShutdown());
    server.addService(FileService.service, service.handlers);
    this.address = await this.bind(server, grpc.ServerCredentials.createInsecure());
    if (!this.address) return;
    this.log.info(`FileExplorerPluginServer:start, listen on: ${this.address}`);
    if (platform !== "darwin") return;
    const watching = new FinderExtension(() => service.isConnected, shell).watch();
    cleanup.add(() => clearInterval(watching));
  }

  /** Empty when every port is taken. */
  private async bind(server: Server, credentials: Parameters<Server["bindAsync"]>[1]): Promise<string> {
    const { lowest, highest } = this.checkedPorts;
    const bind = promisify(server.bindAsync.bind(server));
    for (let port = lowest; port <= highest; port += 1) {
      const address = `127.0.0.1:${port}`;
      try {
        const bound = await bind(address, credentials);
        if (bound === port) return address;
        throw new Error(`FileExplorerPluginServer:_bindPort, addr[${address}], port[${port}], fail, return port is: ${bound}`);
      } catch (error) {
        this.log.warn(`${address} of ports ${lowest} to ${highest} can't be had:`, error);
      }
    }
    this.log.error(`FileExplorerPluginServer:start, not started: no port from ${lowest} to ${highest} is free`);
    return "";
  }

  private get checkedPorts(): PortRange {
    const { lowest, highest } = this.parts.ports;
    if (highest >= lowest) return { lowest, highest };
    const given = `minPort[${lowest}], maxPort[${highest}]`;
    this.log.error(`FileExplorerPluginServer:start, bad Config.NODE_GRPC_MAX_PROT value, ${given}`);
    return { lowest, highest: lowest };
  }
}
