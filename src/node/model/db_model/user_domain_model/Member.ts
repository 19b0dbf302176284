/** The member whose store it is, as far as its rows and queries tell of one. The name and the place of the drive may change. */
export type Member = {
  readonly corpId: string;
  readonly vid: string;
  readonly nickname: string;
  /** The drive folder on this machine; empty while nobody is signed in. */
  readonly driveRoot: string;
};
