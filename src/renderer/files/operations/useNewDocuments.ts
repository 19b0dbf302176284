import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { documentAddressOf } from "@/common/wire/documents";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

type Place = { readonly spaceId: string; readonly folderId: string };
type Made = { readonly doc_id: string; readonly doc_url: string; readonly name?: string };

/** What is absent is as usual: a name that says so, the place on view, and an empty document. */
type NewOnlineFile = {
  readonly name?: string;
  readonly spaceId?: string;
  readonly directoryId?: string;
  readonly tplId?: string;
  /** 1 the maker's, 2 the company's, 3 the member's own. */
  readonly tplLevel?: number;
};
/** `queryObject` travels to the document's page with its address. */
export type NewDocument = NewOnlineFile & { readonly queryObject?: Readonly<Record<string, string>> };
export type NewForm = NewOnlineFile & {
  /** "vote" or "solitaire", in place of questions of all kinds. */
  readonly formType?: string;
  /** Travels to the form's page with its address. */
  readonly queryObject?: Readonly<Record<string, string>>;
  /** The chat that the form is for. */
  readonly roomId?: string;
  readonly roomName?: string;
};

/** The tabs of the template store. */
type TemplateTab = "doc" | "xls" | "form";

/** The server keeps them as they are, in whatever language colleagues read them. */
const defaultNames = {
  word: { en: "Untitled document", others: "无标题文档" },
  excel: { en: "Untitled spreadsheet", others: "无标题表格" },
  form: { en: "Untitled form", others: "无标题收集表" },
};

/**
 * Makes online documents and forms, and opens each at once. `placeOnView` is the folder that the member looks at; without one they go
 * into the list of documents that the member has made.
 */
export function useNewDocuments(placeOnView?: () => Place) {
  const { Api, invoke, Logic } = usePlatform();
  const { locale } = useI18n();
  const messages = useMessages();
  const logger = new Logger("src/renderer/components/file/FileMixinLettrioOperation");

  const nameOf = (kind: keyof typeof defaultNames): string => defaultNames[kind][locale.value === "en" ? "en" : "others"];

  function placeOf({ spaceId, directoryId }: NewOnlineFile): Place {
    const ownList = `d.${Logic.getCorpInfo().vid}.c`;
    const usual = placeOnView?.() ?? { spaceId: ownList, folderId: ownList };
    return spaceId ? { spaceId, folderId: directoryId || spaceId } : usual;
  }

  /** It has been made by now: a failure here must not lead the member to make it again. */
  async function open({ doc_id: id, doc_url: url, name }: Made): Promise<void> {
    try {
      await Logic.openlettrio({ id, url, name });
    } catch (error) {
      logger.error("open err:", error);
      messages.tips({ type: "error", message: "打开失败，请重试" });
    }
  }

  const create =
    (kind: "word" | "excel") =>
    async (options: NewDocument = {}): Promise<FileRow | undefined> => {
      const { name, tplId = "", tplLevel = 1, queryObject = {} } = options;
      const { spaceId, folderId: id } = placeOf(options);
      const document = { name: name || nameOf(kind), corpId: Logic.getCorpInfo().corpid, spaceId, id, tplId, tplLevel };
      const made = await (kind === "word" ? Api.createWord(document) : Api.createExcel(document));
      if (!made) return undefined;
      const query = Object.entries(queryObject).map(([key, value]) => `&${key}=${encodeURIComponent(value)}`);
      await open({ ...made, doc_url: made.doc_url + query.join("") });
      void Api.moniter({ sublogid: 7 }, { biz: "nimbra_IDKey" });
      return made;
    };

  /** The member makes the form on its own page. Until then there is none. */
  async function createPollaro(options: NewForm = {}): Promise<Record<"doc_url" | "id" | "doc_id", string>> {
    const { name = "", tplId = "", tplLevel = 1, formType, roomId, roomName = "", queryObject } = options;
    const { spaceId, folderId: fatherId } = placeOf(options);
    const { url: server } = (await invoke("RestManager.getAdminServerConfigExport")) ?? {};
    if (!server) throw new Error("the drive server is not known");
    const address = documentAddressOf(server, {
      page: "newForm",
      extraData: JSON.stringify({ father_id: fatherId, space_id: spaceId }),
      options: {
        ...queryObject,
        ...(tplId && { type: "template", templateId: tplId.replace(/^c2_/, "") }),
        from: "lettrioApp",
        ...(roomId && { room_id: roomId, room_name: roomName }),
        ...(formType && { form_type: formType }),
      },
    });
    const form = { doc_url: address, id: address, doc_id: address };
    await open({ ...form, name: name || nameOf("form") });
    if (tplId) invoke("DocManager.reportCreatePollaro", { spaceId, fatherId, tplId, tplLevel }).catch(() => {}); // logged there
    return form;
  }

  async function duplicate({ doc_id, share_code }: UIFileItem): Promise<Made | undefined> {
    const { new_doc_id, doc_url } = (await Api.copyDoc(doc_id, share_code)) ?? {};
    return new_doc_id && doc_url ? { doc_id: new_doc_id, doc_url } : undefined;
  }

  return {
    createWord: create("word"),
    createExcel: create("excel"),
    createPollaro,
    /** Opens the copy of a document, a sheet or a form. */
    duplicateOnlineFile: async (file: UIFileItem): Promise<void> => {
      const copy = await duplicate(file);
      if (!copy) throw new Error("the answer has no copy");
      await open(copy);
    },
    /** The window of online documents goes on from there: it makes an empty one in the folder on view. */
    openLettrioTmlStore: async (focusTab?: TemplateTab): Promise<void> => {
      const query = focusTab ? { ...placeOnView?.(), focusTab } : {};
      await Logic.openLettrioTmlStore({ query }, focusTab);
    },
  };
}
