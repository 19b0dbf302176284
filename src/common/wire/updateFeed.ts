/** The JSON at an update's feed address: the newest version and where its package lies. */
export type UpdateFeed = {
  readonly version: string;
  /** Full, or seen from the feed's own address. */
  readonly url: string;
  /** SHA-256 of the whole package, in hexadecimal digits. */
  readonly sha256: string;
};
