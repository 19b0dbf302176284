import { platformBranch } from "@/common/platformBranch";

const forbidden = { win: /[\t?"/\\<>*|:]/g, mac: /\//g } as const;

/** A name from the server as the name of one file or folder on the disk. */
export function encodeFileName(name: string): string {
  const branch = platformBranch();
  const encoded = name.replace(forbidden[branch], "_");
  // Windows drops a last full stop; and everywhere "." and ".." would lead out of the folder.
  const endsBadly = branch === "win" ? encoded.endsWith(".") : encoded === "." || encoded === "..";
  return endsBadly ? `${encoded.slice(0, -1)}_` : encoded;
}
