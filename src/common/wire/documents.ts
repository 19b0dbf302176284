/** Online documents, their templates and forms, and previews. Names and numbers are the server's. */

export const Vorlix_DocTplMgrFunc = { kOpenTplList: 1, kRecommendTplList: 2 } as const;

export const Vlformcomm_FormStatus = { kFormUnknown: 0 } as const;

export const Vlformcomm_FormQuestionStatus = { kFormQuestionUnknown: 0 } as const;

export const Vlformcomm_ReplyType = { kReplyUnknown: 0 } as const;

export const Vlformcomm_ExceptionQuestionType = { kEQuestionUnknow: 0 } as const;

/** Where a request comes from. */
export const Vorlix_FromType = { kWeb: 0, kPc: 1 } as const;

export const Vorlix_PreviewFunc = { kPreviewOutHtml: 1, kPreviewOutKey: 2 } as const;

export const Vorlix_ViewFileFunc = { kGetFileByKey: 1, kGetFileByPath: 2 } as const;

export const Vorlix_FileType = {
  kUnknown: 0,
  kWord: 1,
  kPPT: 2,
  kExcel: 3,
  kPDF: 4,
  kText: 5,
  kImage: 6,
  kAudio: 7,
  kVideo: 8,
  kArchive: 9,
} as const;

export const Vorlix_ConvertEngine = { kUnknowConvertEngine: 0, kOfficeEngine: 1, kCargonPreview: 2, kPdf2HtmlEx: 3 } as const;

export const Vorlix_ConvertInfo_ConvertStatus = { kConvertStart: 0, kConverting: 1, kConvertSuc: 2, kConvertFail: 3 } as const;

/** All of the documents service lies there on the drive server. */
export const documentsPath = "/cgi-bin/doc";

/** Whether an address leads there on its server, also on one that takes "..%2f" for the way up. */
export const isAtDocuments = ({ pathname }: URL): boolean =>
  pathname.startsWith(`${documentsPath}/`) && !/%(?:2f|5c)/i.test(pathname);

export type DocumentKind = "word" | "excel" | "form";
/** The end of every editor's page: one without it has come half. */
export const completePageMark = "<!--scrivo page end-->";

/** What an editor opens: forms have pages of their own. */
export type TextKind = Exclude<DocumentKind, "form">;

/** What the pages of the documents service show. */
export type DocumentPage =
  /** `shareCode` is the right of whoever has the link. */
  | { readonly page: "document"; readonly kind: TextKind; readonly id: string; readonly shareCode?: string }
  /** A form to be filled in. Its id is empty where the address names none. */
  | { readonly page: "form"; readonly id: string }
  /** `extraData` is text for the server, `options` are for the page. */
  | { readonly page: "newForm"; readonly extraData: string; readonly options: Readonly<Record<string, string>> }
  | { readonly page: "shareLink"; readonly code: string }
  /** An editor without a document, ready for the next one. */
  | { readonly page: "frame"; readonly kind: TextKind };

const kinds: Readonly<Record<string, DocumentKind>> = { w2_: "word", e2_: "excel", c2_: "form" };

/** Ids of the first generation ("12_hx") don't tell: the path of their address does. */
export const documentKindOf = (id: string): DocumentKind | undefined => kinds[id.slice(0, 3).toLowerCase()];

export const isOfFirstGeneration = (id: string): boolean => /^\d+_hx$/i.test(id);

/** `server` is the drive server's address, without a slash at its end. */
export function documentAddressOf(server: string, shown: DocumentPage): string {
  return `${server}${documentsPath}${pathOf(shown)}`;
}

function pathOf(shown: DocumentPage): string {
  switch (shown.page) {
    case "document": {
      const { kind, id, shareCode } = shown;
      const engine = isOfFirstGeneration(id) ? "hx" : "scrivo";
      return `/${engine}/${kind}?${queryOf({ docid: id, ...(shareCode ? { scode: shareCode } : {}) })}`;
    }
    case "form":
      return `/formcol/share?${queryOf({ form_id: shown.id })}`;
    case "newForm":
      return `/formcol/home?${queryOf({ extra_data: shown.extraData })}#/create?${queryOf(shown.options)}`;
    case "shareLink":
      return `/s?${queryOf({ k: shown.code })}`;
    case "frame":
      return `/read_template?${queryOf({ tpl_name: `${shown.kind}_desktop` })}`;
  }
}

const queryOf = (values: Readonly<Record<string, string>>): string =>
  Object.entries(values)
    .map((pair) => pair.map(encodeURIComponent).join("="))
    .join("&");

const choiceNames = /^(?:(?:conv|conversation|createfromconv|room_?)(?:id|name)|extra_data)$/i;

/** Whether a value of that name chooses the chat that a document or form is for, or the folder in which it is made. */
export const isMembersChoice = (name: string): boolean => choiceNames.test(name);

/** An address that others may have written: they don't choose for the member. */
export const withoutChoices = (address: string): string =>
  address
    .replace(/[\t\n\r]/g, "") // browsers leave them out, also in the middle of a name
    .replace(/([?&])([^=&#]*)(?:=[^&#]*)?/g, (pair, start: string, name: string) =>
      [...new URLSearchParams(name).keys()].some(isMembersChoice) ? start.replace("&", "") : pair,
    );

/**
 * Says nothing about the server: whoever trusts the address looks at its origin first. Letter case does not count, but where an address
 * has two forms of a name, its page takes the one that is written like ours.
 */
export function readDocumentAddress(address: string): DocumentPage | undefined {
  if (!URL.canParse(address)) return undefined;
  const { pathname, searchParams, hash } = new URL(address);
  if (!pathname.toLowerCase().startsWith(`${documentsPath}/`)) return undefined;
  const valueOf = (wanted: string): string =>
    searchParams.get(wanted) ?? [...searchParams].find(([name]) => name.toLowerCase() === wanted.toLowerCase())?.[1] ?? "";
  const path = pathname.slice(documentsPath.length).toLowerCase();

  const [, engine, kind] = /^\/(scrivo|hx)\/(word|excel)$/.exec(path) ?? [];
  if (kind !== undefined) {
    const id = valueOf("docid");
    const ofId = documentKindOf(id);
    const isKnown = engine === "hx" ? isOfFirstGeneration(id) : ofId !== undefined && ofId !== "form";
    const shareCode = valueOf("scode");
    return isKnown ? { page: "document", kind: kind as TextKind, id, ...(shareCode && { shareCode }) } : undefined;
  }
  switch (path) {
    case "/formcol/share": {
      const id = valueOf("form_id") || valueOf("formId");
      return { page: "form", id: documentKindOf(id) === "form" ? id : "" };
    }
    case "/formcol/home": {
      const options = Object.fromEntries(new URLSearchParams(hash.split("?")[1] ?? ""));
      return { page: "newForm", extraData: valueOf("extra_data"), options };
    }
    case "/s":
      return { page: "shareLink", code: valueOf("k") };
    case "/read_template": {
      const [, frame] = /^(word|excel)_desktop$/i.exec(valueOf("tpl_name")) ?? [];
      return frame === undefined ? undefined : { page: "frame", kind: frame.toLowerCase() as TextKind };
    }
    default:
      return undefined;
  }
}
