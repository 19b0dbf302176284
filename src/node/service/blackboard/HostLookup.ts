import { isIP, isIPv4 } from "node:net";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import { boards } from "@/common/packageFacts";

type Settings = {
  /** Of a small text that begins with the name server's address; "" for none. */
  readonly nameServerAt: string;
  /** The drive server's own, should nobody tell. */
  readonly addresses: readonly string[];
};

const timeoutMs = 5_000;
const noRecord = "0.0.0.1";

/** Finds the maker's server where the network's own name service does not. */
export class HostLookup {
  private readonly log = new Logger("HostLookup");

  constructor(
    private readonly road: Pick<HttpRoad, "read">,
    private readonly settings: Settings = boards,
  ) {}

  /** Nothing when no address is known. Never fails. */
  async find(host: string): Promise<string | undefined> {
    const { nameServerAt, addresses } = this.settings;
    const known = addresses[Math.floor(Math.random() * addresses.length)];
    if (!nameServerAt) return known;
    try {
      const [server = ""] = (await this.read(nameServerAt)).split(";");
      if (!isIPv4(server)) throw new Error("the name server has no address");
      const [answer = ""] = (await this.read(`http://${server}/d?dn=${encodeURIComponent(host)}&ttl=1`)).split(",");
      if (answer === noRecord) return known;
      return isIP(answer) ? answer : undefined; // it comes as plain text: anybody on the way can write it
    } catch (error) {
      this.log.warn("names are not looked up:", error);
      return known;
    }
  }

  private async read(address: string): Promise<string> {
    const { status, body } = await this.road.read(address, { timeoutMs, mostBytes: 4096 });
    if (status !== 200) throw new Error(`${address} answered with status ${status}`);
    return body.toString().trim();
  }
}
