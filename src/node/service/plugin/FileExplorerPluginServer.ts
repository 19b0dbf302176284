/*
 * Opens a gRPC server for the explorer's plug-in on the first free port of a range, on the
 * loopback address only. A plain TCP server accepts each connection and checks whose it is, and
 * only then hands it to gRPC, which binds no port of its own. What is opened is registered with
 * the cleanup that the caller passes in. On macOS a watch on the Finder extension follows once a
 * port is found.
 */
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import type { Cleanup } from "@/common/cleanup";
import { Logger } from "@/common/logsink";
import { FinderExtension } from "@/node/service/plugin/FinderExtension";
import { isSameUser } from "@/common/node/isSameUser";
import type { PluginService } from "@/node/service/plugin/PluginService";
import { loadFileService } from "@/node/service/plugin/protocol";
import type { ShellManager } from "@/node/service/shell/ShellManager";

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
export class FileExplorerPluginServer {
  private readonly log = new Logger("node/service/FileExplorerPluginServer");
  /**
   * Empty until a port is bound; after that it makes a further start return early.
   */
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
    // The injector takes sockets that were accepted elsewhere, which leaves room for the user
    // check before gRPC reads a byte.
    const entrance = server.createConnectionInjector(grpc.ServerCredentials.createInsecure());
    this.address = await this.listen((connection) => entrance.injectConnection(connection));
    if (!this.address) return;
    this.log.info(`FileExplorerPluginServer:start, listen on: ${this.address}`);
    if (platform !== "darwin") return;
    const watching = new FinderExtension(() => service.isConnected, shell).watch();
    cleanup.add(() => clearInterval(watching));
  }

  /** Empty when every port is taken. */
  private async listen(serve: (connection: Socket) => void): Promise<string> {
    const { lowest, highest } = this.checkedPorts;
    // In rising order, both ends included: with 5000 to 5002 and the first two taken, the server
    // lands on 5002.
    for (let port = lowest; port <= highest; port += 1) {
      const address = `127.0.0.1:${port}`;
      const server = createServer((connection) => void this.admit(connection, serve));
      try {
        // `once` rejects when the server emits "error", so a taken port ends up in the catch and
        // the loop goes on.
        await once(server.listen(port, "127.0.0.1"), "listening");
        this.parts.cleanup.add(() => server.close());
        return address;
      } catch (error) {
        this.log.warn(`${address} of ports ${lowest} to ${highest} can't be had:`, error);
      }
    }
    this.log.error(`FileExplorerPluginServer:start, not started: no port from ${lowest} to ${highest} is free`);
    return "";
  }

  /** The member's folders and files are no business of other accounts. */
  private async admit(connection: Socket, serve: (connection: Socket) => void): Promise<void> {
    // Set before the check is awaited: a socket that emits "error" without a listener would throw
    // and could end the process.
    connection.on("error", () => {}); // it has left
    if (await isSameUser(connection)) return serve(connection);
    this.log.warn("a connection of another user is refused");
    connection.destroy();
  }

  /**
   * A range that is upside down shrinks to its lowest port: 9000 to 8000 is tried as 9000 alone.
   */
  private get checkedPorts(): PortRange {
    const { lowest, highest } = this.parts.ports;
    if (highest >= lowest) return { lowest, highest };
    const given = `minPort[${lowest}], maxPort[${highest}]`;
    this.log.error(`FileExplorerPluginServer:start, bad Config.NODE_GRPC_MAX_PROT value, ${given}`);
    return { lowest, highest: lowest };
  }
}
