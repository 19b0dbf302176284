import type { UpdateInfo } from "@/common/contract/auxiliaryServices";

/** A newer version that members may have if they like; a forced one is offered by itself. */
export function offeredVersion({ updateInfo }: UpdateInfo, ownVersion: string): string | undefined {
  const { advanceTargetVersion, standardUpdate } = updateInfo ?? {};
  return standardUpdate && advanceTargetVersion !== ownVersion ? advanceTargetVersion || undefined : undefined;
}
