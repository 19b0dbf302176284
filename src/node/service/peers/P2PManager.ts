import { Logger } from "@/common/logsink";
import { Vorlix_GetFileLocationFunc, Vorlix_ReportAddrFunc } from "@/common/wire/files";
import { disk, Vorlix_GetFileLocationReq, Vorlix_ReportAddrReq } from "@/node/model/logic_model/disk";
import { Vldiskfilecomm_IpAddPort } from "@/node/model/logic_model/diskcomm";
import type { SignIn } from "@/node/service/login/SignIn";
import type { P2PServer } from "@/node/service/peers/P2PServer";
import { P2PIPLsitCount } from "@/node/service/peers/P2PRequest";

type AddressReport = { readonly func: number; readonly fileId?: readonly string[] };

/** Asks the drive server who has a file, and tells it what colleagues can get from this machine. */
export class P2PManager {
  private readonly log = new Logger("node/service/p2p/P2PManager");
  /** The company wants it. */
  isOn = false;

  constructor(
    private readonly signIn: Pick<SignIn, "identity" | "rest">,
    readonly server: Pick<P2PServer, "serverAddress" | "fixedHost" | "getMacAddress" | "started" | "answerWith">,
  ) {}

  /** With it the chunks of a file are enciphered. Only members who may have the file get it. */
  async getTokenByFileId(fileId: string): Promise<string> {
    const { token } = await this.ask(fileId, Vorlix_GetFileLocationFunc.kGetFileToken);
    if (token === "") throw new Error("the server gives no token for the file");
    return token;
  }

  /** Addresses of others; none when they can't be had. */
  async getOwnerList(fileId: string): Promise<readonly string[]> {
    try {
      const { net_addr_list: owners } = await this.ask(fileId, Vorlix_GetFileLocationFunc.kGetIpList);
      const addresses = new Set(owners.slice(0, P2PIPLsitCount).map(({ ip }) => ip));
      addresses.delete(this.server.serverAddress);
      this.log.info("getOwnerList ipList final=", [...addresses]);
      return [...addresses];
    } catch (error) {
      this.log.warn("getOwnerList error", error);
      return [];
    }
  }

  async reportAddr({ func, fileId: fileIds = [] }: AddressReport): Promise<void> {
    const ip = this.server.serverAddress;
    if (!this.isOn || ip === "") return;
    const net_addr = new Vldiskfilecomm_IpAddPort({ ip, mac: await this.server.getMacAddress() });
    const files = func === Vorlix_ReportAddrFunc.kReportRemoveFile ? { file_ids: fileIds } : { file_id: fileIds[0] ?? "" };
    await disk.reportaddr(this.signIn.rest, new Vorlix_ReportAddrReq({ ...this.signIn.identity, func, net_addr, ...files }));
  }

  private ask(file_id: string, func: number) {
    const request = new Vorlix_GetFileLocationReq({ ...this.signIn.identity, func, file_id });
    return disk.getfilelocation(this.signIn.rest, request);
  }
}
