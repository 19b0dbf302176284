import { isIPv4 } from "node:net";

// What clients on one network say to each other about a file that several of them want. All versions of the program speak it.

export const P2PAction = {
  /** Has the other one this version, and the file's token? */
  CheckFile: "CheckFile",
  Download: "Download",
  /** The same of a download that is not finished. */
  TmpDownload: "TmpDownload",
  /** To those who give chunks, who pass it on as NotifyIndex to all others that they give chunks of the file. */
  FinishIndex: "FinishIndex",
  NotifyIndex: "NotifyIndex",
  /** Passed on in the same way, as NotifyComplete. */
  Complete: "Complete",
  NotifyComplete: "NotifyComplete",
} as const;

export const P2PErrMsg = {
  UnknownAction: "UnknownAction",
  InvaildMethod: "InvaildMethod",
  FileNotFound: "FileNotFound",
} as const;

export const P2PChunkSize = 4_194_304;
/** Chunks that one download fetches from colleagues at once. */
export const P2PMaxCount = 4;
/** Chunks that one machine gives at once. */
export const P2PMaxServerCount = 5;
export const P2PReachableSetCount = 20;
export const P2PIPLsitCount = 100;

/** In milliseconds. Tests hand in shorter ones. */
export const peerTimes = {
  /** One who has enough to do is left alone for so long. */
  P2PBusyRetryInterval: 30_000,
  /** Who took longer for a chunk comes last from then on. */
  P2PSlowDownloadCostTime: 30_000,
  P2PDownloadIndexTimeout: 60_000,
  /** Without a byte. */
  longestSilence: 20_000,
  progressPeriod: 500,
};
export type PeerTimes = typeof peerTimes;

type P2PKey = "Action" | "CheckKey" | "FileId" | "StoreId" | "StoreIdMD5" | "Address" | "Index" | "Encrypt" | "ErrMsg";
export type PeerMessage = Readonly<Partial<Record<P2PKey, unknown>>>;

/** A question of another machine. Any on the network can ask: what is not of its type counts as absent. */
export class P2PRequest {
  constructor(
    readonly message: PeerMessage,
    /** Where it came from, whatever it says itself. */
    readonly host: string,
  ) {}

  /** Undefined when the text is none. */
  static parse(text: string, host: string): P2PRequest | undefined {
    try {
      const message = JSON.parse(text) as unknown;
      const isObject = typeof message === "object" && message !== null && !Array.isArray(message);
      return isObject ? new P2PRequest(message, host) : undefined;
    } catch {
      return undefined;
    }
  }

  get action(): string {
    return this.valueForKey("Action");
  }

  valueForKey(key: Exclude<P2PKey, "Index" | "Encrypt">): string {
    const value = this.message[key];
    return typeof value === "string" ? value : "";
  }

  /** -1 when it names none. */
  get index(): number {
    const { Index: index } = this.message;
    return Number.isSafeInteger(index) && (index as number) >= 0 ? (index as number) : -1;
  }

  /** The address that others reach the sender at; empty when it names another machine than the one that has asked. */
  get ownAddress(): string {
    const address = this.valueForKey("Address");
    return parsePeerAddress(address)?.host === this.host ? address : "";
  }
}

/** Of "192.168.1.5:8967". Names and all else are none: they would be looked up, or lead elsewhere. */
export function parsePeerAddress(address: string): { readonly host: string; readonly port: number } | undefined {
  const [, host = "", digits] = /^([\d.]+):(\d{4,5})$/.exec(address) ?? [];
  const port = Number(digits);
  return isIPv4(host) && port >= 1024 && port <= 65_535 ? { host, port } : undefined;
}
