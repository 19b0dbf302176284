import { cutName, encodeFileName } from "@/common/node/encodeFileName";

/** Leaves room for a number. */
const mostBytes = 245;

/** A space or company with its folder's name, which is empty while it has none. */
type Owner = { readonly id: string; readonly folder: string };

/**
 * The name of a folder among its neighbours: the owner's own, with a number where another one has it already. It stays as long
 * as the owner is called so, also when the other one is gone.
 */
export function chooseFolderName(
  ownerName: string,
  ownerId: string,
  owners: Iterable<Owner>,
  platform = process.platform,
): string {
  const name = cutName(encodeFileName(ownerName || ownerId, platform), mostBytes);
  const taken = new Set<string>();
  let current = "";
  for (const { id, folder } of owners) {
    if (id === ownerId) current = folder;
    else taken.add(folder.toLowerCase()); // one folder on most disks
  }
  const isFree = (folder: string): boolean => !taken.has(folder.toLowerCase());
  const isOfName = current.startsWith(name) && /^(?:\(\d+\))?$/.test(current.slice(name.length));
  if (isOfName && isFree(current)) return current;
  let folder = name;
  for (let index = 1; !isFree(folder); index++) folder = `${name}(${index})`;
  return folder;
}
