import { isIPv6 } from "node:net";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Logger } from "@/common/logsink";
import type { Proxy, ProxyRecord } from "@/common/node/Proxy";
import type { Sessions } from "@/desktop/types";
import { codePartition } from "@/main/lib/codePartition";
import { outsidePartition } from "@/main/lib/outsidePartition";

/** Sends the windows' traffic, and that of the pages in them, the way that the user has set. */
export class SessionProxy {
  private readonly log = new Logger("SessionProxy");
  private current: ProxyRecord | null = null;
  private updating = Promise.resolve();

  constructor(
    private readonly sessions: Sessions,
    private readonly proxy: Pick<Proxy, "getProxy" | "updateProxy">,
  ) {
    for (const session of this.all()) session.onProxyLogin(async () => this.current?.auth);
  }

  /** Reads the setting anew, one time after the other: the last one holds. What is in use stays when it can't be read. */
  update(): Promise<void> {
    return (this.updating = this.updating.then(() => this.readAndUse()));
  }

  private async readAndUse(): Promise<void> {
    try {
      this.proxy.updateProxy();
      this.current = await this.proxy.getProxy();
      const rules = this.current ? addressOf(this.current) : "";
      for (const session of this.all()) await session.setProxy({ rules, bypass: "file://,<local>" });
    } catch (error) {
      this.log.error("the windows keep their proxy:", error);
    }
  }

  private all() {
    const { sessions } = this;
    const partitions = [codePartition, outsidePartition, LETTRIO_TYPE.SESSION_PARTITION];
    return [sessions.default, ...partitions.map((partition) => sessions.named(partition))];
  }
}

const addressOf = ({ type, host, port }: ProxyRecord): string =>
  `${type === "http" ? "http" : "socks5"}://${isIPv6(host) ? `[${host}]` : host}:${port}`;
