/*
 * Sends chosen files to Halyx in one request and records the forwarding afterwards. The choice is
 * split by kind: ordinary files are described with keys and forwarding data from the server, forms
 * and folders become link cards, and documents are converted on the spot. Cards that could not be
 * made are counted, and the member is told when only part of the choice can go. Reports are sent
 * only after the request has succeeded.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Vorlix_AdminLogType } from "@/common/wire/account";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { genLettrioForwardHalyxParams, partitionByFileType, useHalyxCards } from "@/renderer/files/operations/useHalyxCards";
import type { FilesActions } from "@/renderer/files/filesPage";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

type Files = readonly UIFileItem[];

/** Gives files to Halyx, which asks for the chat. */
export function useForwardFiles() {
  const { Api, AppIPC, Logic } = usePlatform();
  const messages = useMessages();
  const tellFailure = useFailureNote();
  const { getFolderParams, getPollaroParams } = useHalyxCards();
  const { reportOperation } = useFileReports();
  const logger = new Logger("renderer/BaseMixinOperation");

  /** With the keys of their contents: Halyx fetches them by itself. */
  async function describeFiles(files: Files): Promise<readonly object[]> {
    if (files.length === 0) return [];
    const ids = files.map(({ id }) => id);
    // The rows are looked up by id, so their order does not matter and a missing one costs only
    // its own file the key.
    const rows = new Map(((await Api.getFileInfoByFileIds(ids)) ?? []).map((row) => [row.file_id, row]));
    const { fileForwardInfos: found = [] } = (await Api.getHxStoreId(ids, true)) ?? {};
    // Their order alone tells whose they are: with one missing, colleagues would get another file than the member has chosen.
    const infos = found.length === files.length ? found : [];
    return files.map(({ id, fileId, name, size }, index) => {
      if (!infos[index]) logger.warn("fileForwardInfos is empty file.name = ", name);
      // A file without a row or forwarding data is still sent, with an empty key or an empty
      // object in their place.
      return {
        file_id: fileId,
        file_name: name,
        file_size: String(size),
        file_encry_key: rows.get(id)?.encry_key ?? "",
        file_forward_infos: infos[index] ?? {},
      };
    });
  }

  function report(chosen: Files, source: string): void {
    const { corpid: CropID, vid: Vid } = Logic.getCorpInfo();
    const { lettrio, files, folders } = partitionByFileType(chosen);
    reportOperation("send_to_halyx");
    void Api.moniter({ sublogid: Logic.isWindows() ? 18 : 19 }, { biz: "nimbra_IDKey" });
    const itemname = source === "Drive" ? "lettrio_forward_pc_menu" : "lettrio_forward_pc_dochome";
    for (const { doc_id: DocID } of lettrio) void Api.oss({ itemname, CropID, DocID }, { biz: "lettrio" });
    // One log entry for each chosen item, whatever its kind; a failed entry stops neither the
    // others nor the forwarding, which is already done.
    for (const { id: fileId, doc_id: docId } of chosen)
      Api.reportAdminLog({ logType: Vorlix_AdminLogType.kAdminLogForward, fileId, docId }).catch(() => {}); // logged by the client
    const kinds = { lettrio, file: files, folder: folders };
    // Kinds without files drop out: one document and two folders give "lettrio/folder". Forms are
    // not among the kinds, so a choice of forms alone gives an empty type.
    const type = Object.entries(kinds).flatMap(([kind, list]) => (list.length > 0 ? kind : []));
    void Api.oss({ itemname: "file_operate_send_to_halyx", CropID, Vid, type: type.join("/") }, { biz: "fileOperate" });
  }

  return {
    async forwardHalyxMixinOperation(chosen: Files, source = "Drive"): Promise<void> {
      const { lettrio, files, folders, forms } = partitionByFileType(chosen);
      // The three run side by side. The card builders answer a failed address request with fewer
      // cards, whereas a rejection in describeFiles ends the whole forwarding before anything is
      // sent.
      const [records, formCards, folderCards] = await Promise.all([
        describeFiles(files),
        getPollaroParams(forms),
        getFolderParams(folders),
      ]);
      const documents = genLettrioForwardHalyxParams(lettrio);
      const cards = [...formCards, ...folderCards];
      // With two forms, one folder and two cards, one is missing: the rest goes and the toast says
      // so. Only when the choice held nothing but forms and folders, and no card was made, does
      // missing equal the whole choice and throw to the caller.
      const missing = forms.length + folders.length - cards.length; // nobody could say their addresses
      if (missing > 0 && missing === chosen.length) throw new Error("nothing of it can be forwarded");
      if (missing > 0) messages.toast({ type: "error", message: "部分文件未能转发" });
      const request = { documents, files: records, forms: cards };
      try {
        await AppIPC.request("halyx/forwardDocumentsToHalyx", request, { needCallback: false });
      } catch (error) {
        return tellFailure(error); // nothing has been forwarded, so nothing is recorded
      }
      report(chosen, source);
    },
  } satisfies Partial<FilesActions>;
}
