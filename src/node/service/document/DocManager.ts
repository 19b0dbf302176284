/*
 * Answers the program's calls about online documents. Sessions, imports, preloading and the work
 * on files go to helpers; the rest become requests to the drive server, either through the typed
 * disk calls or through ask, which adds the member's identity and unwraps the body. Apart from the
 * imports under way, the class keeps no state of its own. Failures are treated differently from
 * method to method: some are logged and become undefined or false, others reach the caller, so
 * moving a method to another helper changes what its callers must handle.
 */
import { readFile, realpath } from "node:fs/promises";
import type { ServiceOf } from "@/common/contract/calls";
import type { DocBanner, DocInfo, DocSession, DocTemplateLists } from "@/common/contract/documentServices";
import { Logger } from "@/common/logsink";
import { Vorlix_DocTplMgrFunc } from "@/common/wire/documents";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { disk, Vorlix_DocTplMgrReq, Vorlix_NewFileMgrReq, Vorlix_TplMgrReq } from "@/node/model/logic_model/disk";
import { pathBelow } from "@/node/service/disk/FileUtils";
import { DocumentImports } from "@/node/service/document/DocumentImports";
import type { DocumentPreload } from "@/node/service/document/DocumentPreload";
import type { DocumentSession } from "@/node/service/document/DocumentSession";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ShareManager } from "@/node/service/share/ShareManager";

type Service = ServiceOf<"DocManager">;
/**
 * The first argument of a service method, so that signatures here follow the contract when it
 * changes.
 */
type Parameter<Name extends keyof Service> = Parameters<Service[Name]>[0];

/** What the drive does for documents, too. */
export type DocumentFiles = {
  readonly FileListFetcher: Pick<FileListFetcher, "listFileInDirByOrderType">;
  readonly FileOperator: Pick<FileOperator, "createWord" | "createExcel" | "delete">;
  readonly ShareManager: Pick<ShareManager, "getDocInfoByShareCode">;
};

type Needs = { readonly session: DocumentSession; readonly preload: DocumentPreload; readonly files: DocumentFiles };

/**
 * A language that is not listed here is asked for as "zh".
 */
const serverLanguages: Readonly<Record<string, string>> = { en: "en", "zh-TW": "zh_HK" };
/** Whose template it is, by its level. */
const ownerFuncs: Readonly<Record<number, number>> = { 1: 2, 2: 1, 3: 0 };

/** What the program asks about online documents. */
export class DocManager implements Service {
  private readonly log = new Logger("node/service/DocManager");
  private readonly imports: DocumentImports;

  constructor(
    private readonly signIn: Pick<SignIn, "rest" | "identity" | "corpId" | "vid" | "driveRoot">,
    private readonly needs: Needs,
  ) {
    // One instance for the manager's whole life: start, check and cancel find an import through
    // the map it holds.
    this.imports = new DocumentImports(signIn);
  }

  // The session of the documents service

  login(): Promise<DocSession> {
    return this.needs.session.begin("scrivo");
  }

  hxLogin(): Promise<DocSession> {
    return this.needs.session.begin("hx");
  }

  async localLogin(): ReturnType<Service["localLogin"]> {
    return this.needs.session.getOwn();
  }

  // Documents

  async docInfo({ func, docId = "", shareCode = "" }: Parameter<"docInfo">): Promise<DocInfo | undefined> {
    // The func picks the form by its index: 1 sends document id and share code, 2 the share code
    // alone. With 0, or a number beyond the list, nothing but the identity is sent.
    const forms = [{}, { func, doc_id: docId, share_code: shareCode }, { func, share_code: shareCode }];
    return this.noteFailure("docInfo request error", this.ask("doc/info", forms[func]));
  }

  async docMgr({ func, docId, setting = "" }: Parameter<"docMgr">): ReturnType<Service["docMgr"]> {
    // Picked by index as in docInfo, but here both forms name the document, and just func 1
    // carries the setting.
    const forms = [{}, { func, doc_id: docId, setting }, { func, doc_id: docId }];
    return this.noteFailure("docMgr error", this.ask("doc/mgr", forms[func]));
  }

  async copyDoc(docId: string, shareCode = ""): ReturnType<Service["copyDoc"]> {
    // A failure reaches the caller here, unlike in docInfo and docMgr, which log it and answer
    // undefined.
    return (await this.ask("doc/copy", { doc_id: docId, share_code: shareCode })) as Awaited<ReturnType<Service["copyDoc"]>>;
  }

  async requestDocDetailInfo(fileId: string): ReturnType<Service["requestDocDetailInfo"]> {
    const { rest, identity, corpId } = this.signIn;
    const func = Vorlix_NewFileMgrFunc.kGetFileFullPathForDetail;
    const path = await disk.newfilemgr(rest, new Vorlix_NewFileMgrReq({ func, ...identity, file_id: fileId }));
    const { father_id: ids, father_name: names } = path;
    // Both lists run from the top down to the file itself. With ids s, a, b and names Space,
    // Plans, x, topId is "s", id "b", parentId "a" and relativePath "Space/Plans". With a single
    // entry, parentId and relativePath are empty.
    const [topId = "", id = "", parentId = ""] = [ids[0], ids.at(-1), ids.at(-2)];
    return { corpid: corpId, relativePath: names.slice(0, -1).join("/"), topId, id, parentId };
  }

  getDocList({ spaceId }: Parameter<"getDocList">): ReturnType<Service["getDocList"]> {
    return this.needs.files.FileListFetcher.listFileInDirByOrderType(spaceId, spaceId, false);
  }

  openDoc({ shareCode }: Parameter<"openDoc">): ReturnType<Service["openDoc"]> {
    return this.needs.files.ShareManager.getDocInfoByShareCode(shareCode);
  }

  createDoc(kind: Parameter<"createDoc">, name: string): ReturnType<Service["createDoc"]> {
    const { FileOperator: files } = this.needs.files;
    // For vid 42 this is "d.42.c", and it is handed over twice, as the last two arguments.
    const created = `d.${this.signIn.vid}.c`;
    const document = [name, this.signIn.corpId, created, created] as const;
    // Any kind other than "word" makes a spreadsheet.
    return kind === "word" ? files.createWord(...document) : files.createExcel(...document);
  }

  docDelete({ id }: Parameter<"docDelete">): ReturnType<Service["docDelete"]> {
    return this.needs.files.FileOperator.delete([id], this.signIn.corpId);
  }

  // Imports

  docImport(file: Parameter<"docImport">): ReturnType<Service["docImport"]> {
    return this.imports.start(file);
  }

  checkDocImportStatus(one: Parameter<"checkDocImportStatus">): ReturnType<Service["checkDocImportStatus"]> {
    return this.imports.check(one);
  }

  cancelDocImport(ids: readonly string[] = []): ReturnType<Service["cancelDocImport"]> {
    return this.imports.cancel(ids);
  }

  // Templates

  getRecentOpenDocTmlList(): Promise<DocTemplateLists | false> {
    return this.listTemplates(Vorlix_DocTplMgrFunc.kOpenTplList);
  }

  getRecommendDocTmlList(): Promise<DocTemplateLists | false> {
    return this.listTemplates(Vorlix_DocTplMgrFunc.kRecommendTplList);
  }

  getRecommendTmlList(): Promise<DocTemplateLists | false> {
    return this.getRecommendDocTmlList();
  }

  getTmlList(): ReturnType<Service["getTmlList"]> {
    // Unlike the recent and the recommended lists, which become false on failure, this one
    // rejects.
    return this.manageTemplates({ func: 1 });
  }

  getAllTmlList(): ReturnType<Service["getAllTmlList"]> {
    return this.getTmlList();
  }

  async renameTml(templateId: string, name: string): Promise<void> {
    await this.manageTemplates({ func: 2, tpl_id: templateId, name });
  }

  async deleteTml(templateId: string): Promise<boolean> {
    await this.manageTemplates({ func: 3, tpl_id: templateId });
    // Reached only when the request has gone through: a failure rejects and never comes back as
    // false.
    return true;
  }

  addTmlByTml(template: object): Promise<unknown> {
    // The func stands after the template's own fields, so a template that has a func can't turn
    // this into another operation.
    return this.ask("doc/tplmgr", { ...template, func: 4 });
  }

  async reportCreatePollaro({ tplId, tplLevel, spaceId, fatherId }: Parameter<"reportCreatePollaro">): Promise<object> {
    const place = `spaceId: ${spaceId}, fatherId: ${fatherId}`;
    this.log.info(`begin reportCreatePollaro: tplId: ${tplId}, tplLevel: ${tplLevel}, ${place}`);
    // Whole seconds, rounded down: 1700000000999 ms becomes 1700000000.
    const timestamp = Math.trunc(Date.now() / 1000);
    // Level 1 gives func 2, level 2 gives 1 and level 3 gives 0; an unknown level falls back to 2.
    // It has to be ?? here, since || would turn the 0 of level 3 into 2 as well.
    const form = { func: ownerFuncs[tplLevel] ?? 2, father_id: fatherId, space_id: spaceId, timestamp, doc_id: tplId };
    try {
      return (await this.ask("doc/create_doc_by_doctpl", form)) as object;
    } catch (error) {
      // Logged and passed on, so the caller has to handle the rejection.
      this.log.error("reportCreatePollaro err:", error);
      throw error;
    }
  }

  /** The data files of templates lie in the drive folder. Nothing else is read. */
  async getSourceData(path: string): ReturnType<Service["getSourceData"]> {
    try {
      // Both paths are resolved, so links and ".." are followed before the comparison. The root
      // needs it too: if it is itself reached through a link, its own files would seem to lie
      // elsewhere. A missing file rejects here and ends in the catch.
      const [root, file] = await Promise.all([realpath(this.signIn.driveRoot), realpath(path)]);
      if (pathBelow(root, file) === undefined) throw new Error("it lies outside of the drive folder");
      // Reads the resolved path that was compared, not the one the caller gave.
      return { code: 0, msg: "success", body: await readFile(file, "utf8") };
    } catch (error) {
      this.log.warn("getSourceData error:", error);
      // Every failure has this same form, so the caller goes by the code; the reason is found in
      // the log alone.
      return { code: 1, msg: "文件读取失败，请确认已下载JSON文件", body: "" };
    }
  }

  private async listTemplates(func: number): Promise<DocTemplateLists | false> {
    const { rest, identity } = this.signIn;
    try {
      return await disk.doctplmgr(rest, new Vorlix_DocTplMgrReq({ func, ...identity }));
    } catch (error) {
      this.log.error("the templates can't be listed:", error);
      return false;
    }
  }

  private manageTemplates(request: Partial<Vorlix_TplMgrReq>) {
    const { rest, identity } = this.signIn;
    // The request's fields come last and win over the identity, the other way round than in ask.
    return disk.tplmgr(rest, new Vorlix_TplMgrReq({ ...identity, ...request }));
  }

  // The window that lists documents

  async getBannerInfo({ language }: Parameter<"getBannerInfo">): Promise<DocBanner | null | undefined> {
    const { corpId, vid } = this.signIn;
    // Without a company or a member nothing is asked and the answer is null, while a failed
    // request gives undefined.
    if (!corpId || !vid) return null;
    const form = { language: serverLanguages[language] ?? "zh" };
    return this.noteFailure("getBannerInfo err:", this.ask("doc/getconfig", form));
  }

  preloadFetchDocsContent(documents: Parameter<"preloadFetchDocsContent"> = []): Promise<void> {
    return this.needs.preload.add(documents);
  }

  preloadFetchAndSaveWordContent(document: Parameter<"preloadFetchAndSaveWordContent">): Promise<void> {
    return this.needs.preload.preloadFetchAndSaveWordContent(document);
  }

  preloadFetchAndSaveWordInfo(document: Parameter<"preloadFetchAndSaveWordInfo">): Promise<void> {
    return this.needs.preload.preloadFetchAndSaveWordInfo(document);
  }

  private async ask(path: string, form: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
    const { rest, identity } = this.signIn;
    // The identity is spread last, so no form can replace it with another one. An empty reply
    // gives undefined instead of throwing.
    return (await rest.post(path, { ...form, ...identity }))?.body;
  }

  /**
   * Takes a request that is already under way and turns its rejection into a log entry and
   * undefined. The answer's type is what the caller claims; nothing is checked here.
   */
  private async noteFailure<Answer>(what: string, answer: Promise<unknown>): Promise<Answer | undefined> {
    try {
      return (await answer) as Answer;
    } catch (error) {
      this.log.error(what, error);
      return undefined;
    }
  }
}
