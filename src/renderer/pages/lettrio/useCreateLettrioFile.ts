import { useRoute } from "vue-router";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useNewDocuments, type NewDocument } from "@/renderer/files/operations/useNewDocuments";
import { LettrioTplType } from "@/renderer/items/DriveConstants";
import { chatOf } from "@/renderer/pages/lettrio/chatOf";
import type { CreateLettrioFile, NewDocumentOptions } from "@/renderer/pages/lettrio/parts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

/** A second click within that time means the same document. */
const pauseMs = 600;

export function useCreateLettrioFile(): CreateLettrioFile {
  const { Api, Logic } = usePlatform();
  const route = useRoute();
  const { createWord, createExcel, createPollaro } = useNewDocuments();
  const messages = useMessages();
  const tellFailure = useFailureNote();
  const logger = new Logger("renderer/pages/lettrio/mixins/docCreateMixin");

  const word = { create: createWord, report: "lettrio_ops_new_doc/doc_homepage" };
  const makers: Readonly<
    Record<number, { readonly create: (document: NewDocument) => Promise<unknown>; readonly report: string }>
  > = {
    [LettrioTplType.excel]: { create: createExcel, report: "lettrio_ops_new_sheet/doc_homepage" },
    [LettrioTplType.form]: { create: createPollaro, report: "lettrio_ops_new_form/doc_homepage" },
  };

  /** For the document's own page. */
  function describeOrigin(kind: number, { tplId, isCustomTpl, tplFrom }: NewDocumentOptions): Readonly<Record<string, string>> {
    const facts = { tplType: kind !== 0 && kind, tplId, isCustomTpl, tplFrom, ...chatOf(route.query) };
    return Object.fromEntries(Object.entries(facts).flatMap(([name, value]) => (value ? [[name, String(value)]] : [])));
  }

  let nextAtMs = 0;
  return async function createLettrioFile(kind, options = {}) {
    if (performance.now() < nextAtMs) return;
    nextAtMs = performance.now() + pauseMs;
    const { spaceId, folderId: directoryId, tplId = "", tplName = "", tplLevel } = options;
    const { create, report } = makers[kind] ?? word;
    try {
      const name = tplId && tplName.replace(/模板$/, "");
      const made = await create({ name, spaceId, directoryId, tplId, tplLevel, queryObject: describeOrigin(kind, options) });
      if (!made) return void messages.toast({ type: "error", message: "新建失败" });
      void Api.oss({ itemname: report, CropID: Logic.getCorpInfo().corpid }, { biz: "lettrio" });
    } catch (error) {
      logger.error("createLettrioFile err:", error);
      tellFailure(error);
    }
  };
}
