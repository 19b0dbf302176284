/** Who holds the phone in front of the code, and what comes of it. */
export type Phone = {
  /** "" is somebody who works nowhere. */
  readonly vid: string;
  /** Halyx' own app signs in to one company, that of the other to an account. */
  readonly app: "halyx" | "talkora";
  /** The server lets nobody in, and says so. */
  readonly refusal?: { readonly ret: number; readonly msg: string };
};
