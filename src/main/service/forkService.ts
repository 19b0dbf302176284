import { fork, type StdioOptions } from "node:child_process";
import { fileURLToPath } from "node:url";
import { serviceSocket } from "@/common/constants/serviceSocket";
import { entryFile } from "@/common/entryFile";
import type { App } from "@/desktop/types";
import type { ServiceChild } from "@/main/service/ServiceSupervisor";
import type { ServiceStart } from "@/main/service/BaseController";

/** Starts the local service's process. It ends by itself when the channel to the shell closes. */
export function forkService(app: App, shellStartTime: number, { config, socket, httpIpcToken }: ServiceStart): ServiceChild {
  const paths = {
    name: app.name,
    appPath: app.appPath,
    userData: app.path("userData"),
    temp: app.path("temp"),
    exe: app.path("exe"),
  };
  const stdio: StdioOptions = ["ignore", "ignore", "inherit", "ipc"];
  stdio[serviceSocket] = socket;
  const child = fork(
    fileURLToPath(entryFile("service")),
    [JSON.stringify(paths), JSON.stringify({ forkStartTime: Date.now(), shellStartTime })],
    {
      detached: true, // a process group of its own: Ctrl+C reaches only the shell, and the service's children can be ended with it
      stdio,
      env: {
        ...process.env,
        ...Object.fromEntries(Object.entries(config).map(([name, port]) => [name, String(port)])),
        UV_THREADPOOL_SIZE: "16", // a network disk that does not answer keeps a thread for each file that is asked for
        MALLOC_ARENA_MAX: "2", // else each of its threads has a part of the memory to itself, and gives little of it back
        NODE_HTTP_IPC_TOKEN: String(httpIpcToken), // other users can read arguments, but no environment
      },
    },
  );
  return Object.assign(child, {
    end(signal: "SIGTERM" | "SIGKILL") {
      try {
        if (child.pid) process.kill(signal === "SIGKILL" ? -child.pid : child.pid, signal);
      } catch {} // gone already
    },
  });
}
