/**
 * What a feed of the maker's update service answers: a package for a newer version. A feed without one answers status 204. The
 * signature covers `signedText`, and with the digest the package itself.
 */
export type UpdateFeed = {
  /** A whole installation, or its scripts alone. */
  readonly kind: "full" | "hot";
  readonly version: string;
  /** The installed version that a hot package fits; empty for a full one. */
  readonly base: string;
  /** Full, or seen from the feed's own address. */
  readonly url: string;
  /** SHA-256 of the whole package, in hexadecimal digits. */
  readonly sha256: string;
  /** Ed25519, in base64. */
  readonly signature: string;
  /** Tells members what is new. */
  readonly updatePageUrl: string;
};

export const signedText = ({ kind, version, base, sha256 }: Pick<UpdateFeed, "kind" | "version" | "base" | "sha256">): Buffer =>
  Buffer.from([kind, version, base, sha256].join("\n"));

/** Below the update service's address. */
export const updatePaths = { check: "/check", fullFeed: "/full", hotFeed: "/hot" } as const;

/** What `updatePaths.check` answers. */
export type UpdateAnswer = {
  /** The running version may no longer be used. */
  readonly force: boolean;
  /** Halyx has grown too old for this version. */
  readonly needUpdateHalyx: boolean;
  readonly updateInfo?: {
    readonly version: string;
    readonly feedUrl: string;
    readonly standardUpdate: boolean;
    readonly updatePageUrl: string;
    readonly updateInstallPackageUrl: string;
    /** A version that is offered ahead of the general release. */
    readonly advanceTargetVersion?: string;
    readonly advanceUpdatePageUrl?: string;
  };
};
