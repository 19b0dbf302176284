import { Call } from "@/common/contract/call";

// Services of the face for online documents. Where a record is only `object`, whoever builds the function says what it holds.

type Template = { readonly tpl_id: string; readonly tpl_name: string } & Readonly<Record<string, unknown>>;

export const DocManager = {
  getBannerInfo: new Call<(query: { readonly language: string }) => Promise<object | null>>(),
  getDocList: new Call<(query: object) => Promise<unknown>>(),
  openDoc: new Call<(document: unknown) => Promise<unknown>>(),
  createDoc: new Call<(first: unknown, second: unknown) => Promise<unknown>>(),
  /** `func` 1: the settings of a document; 2: the document of a share code. */
  docInfo: new Call<
    (query: { readonly func: number; readonly docId?: string; readonly shareCode?: string }) => Promise<object | undefined>
  >({ secret: [0] }),
  /** `func` 1 saves the permission dialog's JSON text; 2 answers the link. */
  docMgr: new Call<
    (change: {
      readonly func: number;
      readonly docId: string;
      readonly setting?: string;
    }) => Promise<{ readonly share_url?: string; readonly share_code?: string } | undefined>
  >(),
  docDelete: new Call<(document: unknown) => Promise<unknown>>(),
  /** Makes an online document of a local file. `id` names the import for the next two. */
  docImport: new Call<
    (file: {
      readonly path: string;
      readonly id?: string;
      readonly spaceId: string;
      readonly fatherId: string;
    }) => Promise<{ readonly docid: string; readonly taskid: string } | false>
  >(),
  /** 1 while it is under way. */
  checkDocImportStatus: new Call<
    (of: { readonly id: string }) => Promise<{ readonly body?: { readonly status: number } } | false | undefined>
  >(),
  cancelDocImport: new Call<(ids: readonly string[]) => Promise<readonly object[] | false>>(),
  getRecentOpenDocTmlList: new Call<() => Promise<object | false>>(),
  getRecommendDocTmlList: new Call<() => Promise<object | false>>(),
  deleteTml: new Call<(templateId: string, unused?: unknown) => Promise<boolean>>(),
  renameTml: new Call<(templateId: string, name: string) => Promise<void>>(),
  getTmlList: new Call<
    () => Promise<{ readonly tpl_info_all: readonly Template[]; readonly tpl_info_custom: readonly Template[] }>
  >(),
  getAllTmlList: new Call<(query: unknown) => Promise<unknown>>(),
  getRecommendTmlList: new Call<() => Promise<unknown>>(),
  addTmlByTml: new Call<(template: unknown) => Promise<unknown>>(),
  reportCreatePollaro: new Call<
    (template: {
      readonly tplId: string;
      readonly tplLevel: number;
      readonly spaceId: string;
      readonly fatherId: string;
    }) => Promise<object>
  >(),
  /** The text of a template's data file; a `code` other than 0 comes with the reason. */
  getSourceData: new Call<(path: string) => Promise<{ readonly code: number; readonly msg: string; readonly body: string }>>(),
  copyDoc: new Call<
    (docId: string, second?: string) => Promise<{ readonly new_doc_id: string; readonly doc_url: string } | undefined>
  >(),
  /** For reading without a network. Completes before anything is fetched. */
  preloadFetchDocsContent: new Call<(documents: readonly object[]) => Promise<void>>(),
};

type StoreCall = Call<(request: unknown) => Promise<unknown>>;

/** What online documents keep on this machine, by key. */
export const LettrioLevelDB = {
  handle: new Call() as StoreCall,
  get: new Call() as StoreCall,
  getAll: new Call() as StoreCall,
  set: new Call() as StoreCall,
  deleteAndWrite: new Call() as StoreCall,
};
