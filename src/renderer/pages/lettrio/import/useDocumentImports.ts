import { onScopeDispose, shallowReactive, shallowRef } from "vue";
import { OPERATION_STATUS, UPLOAD_MAX_DOCUMENT_SIZE } from "@/common/constants/transfers";
import { usePlatform } from "@/renderer/platform/platform";

/** A local file that is to become an online document. */
export type ImportFile = { readonly id: string; readonly path: string; readonly fileName: string; readonly size: number };

export type ImportItem = ImportFile & {
  /** Of `OPERATION_STATUS`: waiting, under way, done or failed. */
  readonly fileStatus: number;
  /** Why it has failed, if that is known. */
  readonly errMsg: string;
  /** The document, once the server has taken the file. */
  readonly docId: string;
};
type OwnItem = { -readonly [Field in keyof ImportItem]: ImportItem[Field] };

const { PENDING, ACTION, SUCCESS, FAIL } = OPERATION_STATUS;
export const isUnfinished = ({ fileStatus }: ImportItem): boolean => fileStatus < SUCCESS;

const importStatus = { done: 0, running: 1 };
const pauseMs = 1_000;
const longestMs = 300_000;

/** Brings files in, one at a time. `onEnd` hears of each that is done or has failed, not of those that are called off. */
export function useDocumentImports(onEnd: (item: ImportItem) => void) {
  const { invoke, Logic } = usePlatform();
  const { invokeForbidCancelWhenRouteChange: ask } = invoke;
  const items = shallowRef<readonly OwnItem[]>([]);
  const cancellings = new WeakMap<ImportItem, Promise<boolean>>();

  const isListed = (item: OwnItem): boolean => items.value.includes(item);
  const remove = (item: ImportItem): void => void (items.value = items.value.filter((one) => one !== item));

  function upload({ id, path }: ImportItem) {
    const ownList = `d.${Logic.getCorpInfo().vid}.c`;
    return ask("DocManager.docImport", { id, path, spaceId: ownList, fatherId: ownList }).catch(() => false as const); // logged by the client
  }

  /** The reason of a failure, which may be "", and nothing after success. */
  async function bring(item: OwnItem): Promise<string | undefined> {
    const accepted = await upload(item);
    if (!accepted) return "";
    item.docId = accepted.docid;
    const endMs = performance.now() + longestMs;
    while (isListed(item) && performance.now() < endMs) {
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      const answer = await ask("DocManager.checkDocImportStatus", { id: item.id }).catch(() => undefined); // asked again
      if (answer === false) return "";
      const { status = importStatus.running, errmsg = "" } = answer?.body ?? {};
      if (status !== importStatus.running) return status === importStatus.done ? undefined : errmsg;
    }
    // If it ended after all, a further attempt would make a second document.
    if (isListed(item)) ask("DocManager.cancelDocImport", [item.id]).catch(() => {}); // logged by the client
    return "";
  }

  function end(item: OwnItem, failure: string | undefined): void {
    Object.assign(item, failure === undefined ? { fileStatus: SUCCESS } : { fileStatus: FAIL, errMsg: failure });
    onEnd(item);
  }

  let isRunning = false;
  async function run(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    const next = (): OwnItem | undefined => items.value.find(({ fileStatus }) => fileStatus === PENDING);
    for (let item = next(); item; item = next()) {
      item.fileStatus = ACTION;
      const failure = await bring(item);
      await cancellings.get(item); // what is called off ends like a failure, too
      if (isListed(item)) end(item, failure);
    }
    isRunning = false;
  }

  function begin(item: OwnItem): void {
    Object.assign(item, { fileStatus: PENDING, errMsg: "", docId: "" });
    if (item.size > UPLOAD_MAX_DOCUMENT_SIZE) end(item, "暂不支持导入20M以上的文档");
    else void run();
  }

  // Files that wait for their turn need no window for it.
  const bringRest = (): void =>
    items.value.filter(({ fileStatus }) => fileStatus === PENDING).forEach((item) => void upload(item));
  window.addEventListener("pagehide", bringRest);
  onScopeDispose(() => {
    window.removeEventListener("pagehide", bringRest);
    items.value = [];
  });

  return {
    items: items as Readonly<typeof items>,
    remove,
    /** They join those that are under way; an import that has ended gives way to the new one. */
    add(files: readonly ImportFile[]): readonly ImportItem[] {
      const added = files.map((file) => shallowReactive<OwnItem>({ ...file, fileStatus: PENDING, errMsg: "", docId: "" }));
      items.value = [...(items.value.some(isUnfinished) ? items.value : []), ...added];
      added.forEach(begin);
      return added;
    },
    retry(item: ImportItem): void {
      if (item.fileStatus === FAIL) begin(item);
    },
    /** False when it could not be stopped: then it stays in the list. */
    async cancel(item: ImportItem): Promise<boolean> {
      if (item.fileStatus !== PENDING) {
        const cancelling = ask("DocManager.cancelDocImport", [item.id]).then(
          (ended) => Boolean(ended && ended.length > 0 && ended.every(({ status }) => status === 0)),
          () => false,
        );
        cancellings.set(item, cancelling);
        if (!(await cancelling)) return false;
      }
      remove(item);
      return true;
    },
  };
}
