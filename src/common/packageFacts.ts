import {
  boards,
  buildInfo as built,
  cardPictures,
  documentImages,
  halyxDownload,
  forwardTrial,
  halyxPictureHost,
  name,
  partner,
  productPages,
  reportRoomId,
  storageOrigin,
  supportCodes,
  supportHost,
  templateUpkeep as upkeep,
  version,
  versionCode,
} from "../../package.json";

/** What the build system says of a build. A text "true" counts like the value. */
type BuildInfo = {
  readonly JOBNAME: string;
  readonly BRANCH: string;
  readonly isForceStandalongLogin: string;
  readonly ISTEST?: string | boolean;
  /** Online documents have an icon of their own in the tray. */
  readonly SHOW_TRAY?: string | boolean;
  /** The maker's drive service, and the one that developers' builds ask instead. */
  readonly driveHost: string;
  readonly testHost: string;
  /** A fixed set-up of the test server. */
  readonly docker?: string;
  readonly dockerTag?: string;
};

export {
  /**
   * The host where members sign in to bots, and what the addresses of reactions begin with. For networks that don't know the drive host:
   * who tells its address, and addresses of its own.
   */
  boards,
  /** On the cards that Halyx shows of boards, forms, folders and spaces. */
  cardPictures,
  /** The domain of pictures in online documents. */
  documentImages,
  /** Where members get the newest Halyx. */
  halyxDownload,
  /** A document with which developers try what Halyx does with one. */
  forwardTrial,
  /** Stands in addresses of pictures for the company's own server. */
  halyxPictureHost,
  name,
  /** A company whose directory another one shares, and its topmost, own and common departments there; without them nobody's is. */
  partner,
  /** The maker's web site, terms of use and privacy policy; "" for one that there isn't. */
  productPages,
  /** The space that error reports are kept in; empty where there is none. */
  reportRoomId,
  /** What download addresses begin with, in place of the company's own server. */
  storageOrigin,
  /** Pictures of the codes that lead to the support's chats. */
  supportCodes,
  /** Its pages offer more to those who come from Halyx. */
  supportHost,
  version,
  versionCode,
};
export const buildInfo: BuildInfo = built;

export type TemplatePlatform = "pc" | "mobile";
/** Who replaces the templates of all companies, by their ids, and the folders of the drive that hold the new ones for each platform. */
export const templateUpkeep: {
  readonly members: readonly string[];
  readonly folders: Readonly<Record<TemplatePlatform, string>>;
} = upkeep;
