/** Every road to an online document ends with these. */
export type WantedDocument = {
  /** The document's own id, not that of a file that leads to it. */
  readonly id: string;
  /** On the documents service; its host does not count. It alone says which document opens. */
  readonly url: string;
  readonly name?: string;
  /** Where it lies in the drive, by names. */
  readonly doc_path?: string;
  /** The chat from which it is opened. */
  readonly conversation?: { readonly conversationId: string; readonly conversationName: string };
};

/** What a document window is to show, as it hears it once the way there is free. */
export type ShownDocument = WantedDocument & {
  /** On this company's drive server. */
  readonly url: string;
  readonly name: string;
  /** The browser's name in all requests of the document. */
  readonly userAgent: string;
  /** The member has started the program by opening it. */
  readonly isFirstLaunch: boolean;
  /** When the member wished for it, in milliseconds since the epoch. */
  readonly startTime: number;
};

export type DocumentWindowOptions = {
  readonly name?: string;
  readonly width?: number;
  readonly height?: number;
  readonly x?: number;
  readonly y?: number;
  readonly isFirstLaunch?: boolean;
};

/** Of documents of the first generation: "hx". */
export type DocCookieKind = "scrivo" | "hx";

export type DocCookies = Readonly<
  Record<"docskey" | "docsid" | "docsuin" | "scrivo_skey" | "scrivo_sid" | "scrivo_vid" | "scrivo_corpid", string>
>;
