import type { ServiceOf } from "@/common/contract/calls";
import type { ShownDocument } from "@/common/contract/documentWindows";
import { Logger } from "@/renderer/platform/Logger";
import type { Platform } from "@/renderer/platform/platform";

/** What the window around the document does for it. */
export type DocumentHost = Pick<Platform, "getGlobal" | "invoke"> & {
  readonly shown: () => ShownDocument;
  readonly hideLoading: () => void;
};

const logger = new Logger("renderer/document/documentCalls");
const refused = -5002;

type Call = (host: DocumentHost, args: readonly unknown[]) => unknown;

/**
 * All that a document may ask for. Whatever it sends is forged until it is checked; which document it is, the window knows itself.
 * Nothing here reads or writes files of this machine, or touches account or settings.
 */
const calls: Readonly<Record<string, Call>> = {
  "mainProcessModule.LettrioWindowController.setDocCookies": ({ getGlobal }) =>
    getGlobal("mainProcessModule").LettrioWindowController.setDocCookies(),
  "mainProcessModule.LettrioWindowController.reportLettrioInitTime": ({ getGlobal, shown }) =>
    getGlobal("mainProcessModule").LettrioWindowController.reportLettrioInitTime(shown().id),
  "LettrioLevelDB.handle": ({ invoke }, [request]) => handleStored(invoke, request),
  "StatusManager.getOnLine": ({ invoke }) => invoke("StatusManager.getOnLine"),
  localLog: (_host, parts) => logger.info("[preload]", JSON.stringify(parts).slice(0, 2_000)),
  hideLoading: ({ hideLoading }) => hideLoading(),
};

const mostStoredSigns = 20 * 1024 ** 2;

/** The store is the member's own, and holds nothing but documents. */
async function handleStored(invoke: DocumentHost["invoke"], request: unknown): Promise<unknown> {
  try {
    if ((JSON.stringify(request) ?? "").length > mostStoredSigns) throw new Error("too much at once");
    return await invoke("LettrioLevelDB.handle", request as Parameters<ServiceOf<"LettrioLevelDB">["handle"]>[0]);
  } catch (error) {
    const { message, code = refused } = error as { readonly message: string; readonly code?: unknown };
    return { err_msg: message, err_code: code };
  }
}

export async function answerDocument(host: DocumentHost, method: string, args: readonly unknown[]): Promise<unknown> {
  const call = Object.hasOwn(calls, method) ? calls[method] : undefined;
  if (!call) {
    logger.warn("documents may not call", method.slice(0, 200));
    return { err_msg: "not allowed", err_code: refused };
  }
  return call(host, args);
}
