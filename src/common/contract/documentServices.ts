import { Call, change, lasting, listing, making } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

// Services of the face for online documents.

/** The session of the documents service; it becomes the cookies of document windows. */
export type DocSession = Readonly<
  Record<"scrivo_vid" | "scrivo_corpid" | "scrivo_sid" | "scrivo_skey" | "old_sid" | "old_skey", string>
>;

export type DocBanner = {
  readonly banner?: {
    readonly open: boolean;
    readonly bg_color: string;
    readonly left_img: string;
    readonly right_img: string;
    readonly jump_url: string;
    /** 1: the link opens in a window of ours. */
    readonly type: number;
  };
  /** The entry to collection forms. */
  readonly form?: {
    readonly open: boolean;
    readonly icon: string;
    readonly jump_url: string;
    readonly title: string;
    readonly type: number;
  };
};

/** Who may do what: `auth` 2 may look, 1 may edit. */
export type DocGrant = { readonly id: string; readonly auth: number };

/** Whom a document of the first generation lets in. */
export type DocSetting = {
  /** 1 all may view it, 2 all may edit it, 3 the named ones, 4 its owner alone. */
  readonly doc_auth: number;
  readonly vid_list: readonly DocGrant[];
  readonly party_list: readonly DocGrant[];
  readonly room_list: readonly DocGrant[];
  readonly tag_list: readonly DocGrant[];
  readonly external_corp: { readonly name: string; readonly id: number; readonly auth: number };
  readonly allow_diff_corp_access: boolean;
  readonly show_water_mark: boolean;
};

export type DocInfo = {
  readonly setting?: Partial<DocSetting>;
  readonly manager_allow_diff_corp_access?: boolean;
  readonly manager_allow_diff_corp_access_day?: number;
  readonly manager_show_water_mark?: boolean;
  readonly manager_allow_diff_corp_default_auth?: number;
  readonly share_url?: string;
  readonly share_code?: string;
};

/** A template as the server lists it. */
export type DocTemplate = {
  readonly tpl_id: string;
  readonly tpl_name: string;
  /** 1 a document, 2 a sheet, 3 a form. */
  readonly type: number;
  /** Its category. */
  readonly cata: string;
  /** Numbers as text, like the next two: compare them as numbers. */
  readonly order: string;
  readonly cata_order: string;
  readonly open_time: string;
  readonly thumbnail: string;
  readonly title: string;
  readonly desc: string;
  readonly tpl_lang: string;
  /** 1 the maker's, 2 the company's, 3 the member's own. */
  readonly user_level?: number;
};

type DocTemplateCategory = {
  readonly cata: string;
  readonly cata_order: string;
  readonly tpl_item: readonly DocTemplate[];
};

/** Templates that the member has opened lately, or those that are recommended, by kind. */
export type DocTemplateLists = {
  readonly tpl_open_item: readonly DocTemplate[];
  readonly tpl_word_item: readonly DocTemplateCategory[];
  readonly tpl_excel_item: readonly DocTemplateCategory[];
  readonly tpl_form_item: readonly DocTemplateCategory[];
};

type AllTemplates = {
  /** The maker's and the company's. */
  readonly tpl_info_all: readonly DocTemplate[];
  /** The member's own. */
  readonly tpl_info_custom: readonly DocTemplate[];
};

/** 1 it runs, 0 it is done, 2 it has failed, with the reason. */
export type DocImportStatus = { readonly status: number; readonly errmsg?: string };

/** `status` 0: it runs no longer. */
export type DocImportEnd = { readonly docid: string; readonly taskid: string; readonly status: number };

export type PreloadedDocument = { readonly docId: string; readonly shareCode: string };

export const DocManager = {
  /** Signs in to the documents service. */
  login: new Call<() => Promise<DocSession>>(lasting),
  /** The same for documents of the first generation. */
  hxLogin: new Call<() => Promise<DocSession>>(lasting),
  /** What this machine knows of the session. It wins over the server's answer. */
  localLogin: new Call<() => Promise<{ readonly nimbra_skey: string }>>(lasting),
  /** `null` while nobody is signed in. */
  getBannerInfo: new Call<(query: { readonly language: string }) => Promise<DocBanner | null | undefined>>(),
  getDocList: new Call<(list: { readonly spaceId: string }) => Promise<unknown>>(listing),
  /** Where the document of a share code opens. */
  openDoc: new Call<(document: { readonly shareCode: string }) => Promise<unknown>>({ secret: [0] }),
  createDoc: new Call<(kind: "word" | "excel", name: string) => Promise<FileRow>>(making),
  /** `func` 1: the settings of a document; 2: the document of a share code. Nothing after a failure. */
  docInfo: new Call<
    (query: { readonly func: number; readonly docId?: string; readonly shareCode?: string }) => Promise<DocInfo | undefined>
  >({ secret: [0] }),
  /** `func` 1 saves the permission dialog's JSON text; 2 answers the link. Nothing after a failure. */
  docMgr: new Call<
    (change: {
      readonly func: number;
      readonly docId: string;
      readonly setting?: string;
    }) => Promise<{ readonly share_url?: string; readonly share_code?: string } | undefined>
  >(change),
  /** By the key of its row. */
  docDelete: new Call<(document: { readonly id: number }) => Promise<true>>(change),
  /** Where it lies in the drive: the space, the folder, and the names on the way there. */
  requestDocDetailInfo: new Call<
    (fileId: string) => Promise<Readonly<Record<"corpid" | "relativePath" | "topId" | "id" | "parentId", string>>>
  >(),
  /** Makes an online document of a local file. `id` names the import for the next two. False after a failure. */
  docImport: new Call<
    (file: {
      readonly path: string;
      readonly id?: string;
      readonly spaceId: string;
      readonly fatherId: string;
    }) => Promise<{ readonly docid: string; readonly taskid: string } | false>
  >({ ...lasting, timeout: 480_000 }),
  /** False for an import that nobody knows; nothing when the server could not be asked: it may still run. */
  checkDocImportStatus: new Call<
    (of: { readonly id: string }) => Promise<{ readonly body?: DocImportStatus } | false | undefined>
  >(lasting),
  /** False when there was nothing to cancel, or the server has refused. */
  cancelDocImport: new Call<(ids: readonly string[]) => Promise<readonly DocImportEnd[] | false>>(lasting),
  getRecentOpenDocTmlList: new Call<() => Promise<DocTemplateLists | false>>(),
  getRecommendDocTmlList: new Call<() => Promise<DocTemplateLists | false>>(),
  deleteTml: new Call<(templateId: string, unused?: unknown) => Promise<boolean>>(change),
  renameTml: new Call<(templateId: string, name: string) => Promise<void>>(change),
  getTmlList: new Call<() => Promise<AllTemplates>>(),
  getAllTmlList: new Call<(query?: unknown) => Promise<AllTemplates>>(),
  getRecommendTmlList: new Call<() => Promise<DocTemplateLists | false>>(),
  addTmlByTml: new Call<(template: object) => Promise<unknown>>({ ...change, ...making }),
  reportCreatePollaro: new Call<
    (template: {
      readonly tplId: string;
      readonly tplLevel: number;
      readonly spaceId: string;
      readonly fatherId: string;
    }) => Promise<object>
  >(lasting),
  /** The text of a template's data file; a `code` other than 0 comes with the reason. */
  getSourceData: new Call<(path: string) => Promise<{ readonly code: number; readonly msg: string; readonly body: string }>>(),
  copyDoc: new Call<
    (docId: string, shareCode?: string) => Promise<{ readonly new_doc_id: string; readonly doc_url: string } | undefined>
  >({ ...change, ...making }),
  /** For reading without a network. Completes before anything is fetched. */
  preloadFetchDocsContent: new Call<(documents: readonly PreloadedDocument[]) => Promise<void>>(lasting),
  /** The same for one of them, at once. */
  preloadFetchAndSaveWordContent: new Call<(document: PreloadedDocument) => Promise<void>>(lasting),
  preloadFetchAndSaveWordInfo: new Call<(document: PreloadedDocument) => Promise<void>>(lasting),
};

export type StoredEntry = { readonly key: string; readonly value: unknown };

/** Type 4 is one key, type 1 all keys from there on that begin alike. */
export type StoreCondition =
  | { readonly type: 4; readonly value: string }
  | { readonly type: 1; readonly value: { readonly lower: string; readonly lowerOpen?: boolean } };

type StoreQuery = { readonly _conditions: readonly StoreCondition[] };

type StoreCalls = {
  /** Nothing where there is none. */
  readonly get: (query: StoreQuery) => Promise<unknown>;
  /**
   * With `keys` alone the keys, with `values` too the entries. Without options what lies below the prefix, grouped up to the next
   * "_": each with its `key` and `count`.
   */
  readonly getAll: (
    query: StoreQuery,
    options?: { readonly keys: boolean; readonly values: boolean },
  ) => Promise<readonly string[] | readonly StoredEntry[] | ReadonlyArray<{ readonly key: string; readonly count: number }>>;
  /** Ends when the store has them. */
  readonly set: (entries: readonly StoredEntry[]) => Promise<void>;
  /** Both or neither. */
  readonly deleteAndWrite: (conditions: readonly StoreCondition[], entries: readonly StoredEntry[]) => Promise<void>;
};

type StoreMethod = keyof StoreCalls;

/** The texts of documents are no matter for logs. */
const written = { ...change, secret: [0] } as const;

/** What online documents keep on this machine, by key: also what a member has typed and the server has not got yet. */
export const LettrioLevelDB = {
  handle: new Call<(request: { readonly method: StoreMethod; readonly params: readonly unknown[] }) => Promise<unknown>>(written),
  get: new Call<StoreCalls["get"]>(),
  getAll: new Call<StoreCalls["getAll"]>(),
  set: new Call<StoreCalls["set"]>(written),
  deleteAndWrite: new Call<StoreCalls["deleteAndWrite"]>({ ...change, secret: [0, 1] }),
};
