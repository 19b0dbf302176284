import { BaseAnotaionForFunction, Plexo, PlexoBasicClientBuilder, type Metadata } from "@quorvane/plexo";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";

type Operations = ServiceOf<"NimbraPipeIpc">;

const requestNames: Readonly<Record<keyof Operations, string>> = {
  getEncryptMode: "halyx/getEncryptMode",
  downloadPath: "halyx/nimbraDownloadPath",
  customName: "halyx/getCustomName",
};

/** The requests. Each method is what holds when Halyx does not answer. */
class NimbraIpc implements Operations {
  async getEncryptMode(): Promise<never> {
    throw new Error("Not Support");
  }

  async downloadPath(): Promise<never> {
    throw new Error("Not Support");
  }

  async customName() {
    return { nimbraName: "Nimbra", lettrioName: "Lettrio" };
  }
}

for (const [member, ipcName] of Object.entries(requestNames))
  BaseAnotaionForFunction((_method, name) => ({ name, plexo: { ipcName } }))(
    NimbraIpc.prototype[member as keyof Operations],
    member,
  );

type Silence = { readonly count: number; readonly isDisable: boolean; readonly lastTryTime: number };

const answerLimitMs = 2000;
const mostUnanswered = 4;
const disabledForMs = 3_600_000;

/** Asks the shell to ask Halyx. A request that goes unanswered again and again is not sent for an hour. */
class NimbraIpcClientBuilder extends PlexoBasicClientBuilder {
  private readonly log = new Logger("NimbraIpcClientBuilder");
  private readonly ipcDataMap = new Map<string, Silence>();

  constructor(
    private readonly fallbacks: Operations,
    private readonly invokeShell: InvokeShell,
  ) {
    super();
  }

  override async build({ name, plexo }: Metadata): Promise<unknown> {
    const ipcName = String(plexo?.["ipcName"]);
    const answerInPlace = (): Promise<unknown> => this.fallbacks[name as keyof Operations]();
    const silence = this.ipcDataMap.get(ipcName) ?? { count: 0, isDisable: false, lastTryTime: Date.now() };
    this.log.info("NimbraPipeIpc", ipcName);
    if (silence.isDisable && Date.now() - silence.lastTryTime < disabledForMs) {
      this.log.info(ipcName, "isDisable", silence);
      return answerInPlace();
    }
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        this.log.warn("no answer of Halyx", ipcName);
        const count = silence.count + 1;
        const isDisable = silence.isDisable || count > mostUnanswered;
        this.ipcDataMap.set(ipcName, { count: count > mostUnanswered ? 0 : count, isDisable, lastTryTime: Date.now() });
        resolve(answerInPlace());
      }, answerLimitMs);
      this.invokeShell("mainService.appIpcRequest", [ipcName, { is_encrypted: false }], true).then(
        (reply) => {
          clearTimeout(timer);
          this.log.info("NimbraPipeIpc res", reply);
          resolve(reply);
        },
        () => {}, // as good as no answer
      );
    });
  }
}

export function createNimbraPipeIpc(invokeShell: InvokeShell): Operations {
  const declaration = new NimbraIpc();
  return Plexo.builder(new NimbraIpcClientBuilder(declaration, invokeShell)).create<Operations>(declaration);
}
