import { basename, join } from "node:path";
import type { Preference } from "@/common/node/Preference";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { OwnFolders } from "@/node/service/copies/OwnFolders";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { listNames } from "@/node/service/disk/Stats";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";

type StrayEntriesParts = {
  readonly disk: Pick<FileUtils, "localPath">;
  readonly folders: Pick<OwnFolders, "isMembersOwn">;
  readonly boxes: Pick<DriveBoxes, "isSilent" | "showForStrays" | "showForFormerName">;
  readonly preference: Pick<Preference, "get" | "set">;
};

const toldKey = "told_stray_entries";

/**
 * What members and their programs put beside the spaces' folders goes nowhere. It may be private, so it stays there; but they may believe that
 * it goes up, as where a colleague has renamed the space and some program still saves under the old name.
 */
export class StrayEntries {
  /** Of which space each folder has been since the program has started. */
  private readonly owners = new Map<string, string>();

  constructor(private readonly parts: StrayEntriesParts) {}

  /** Each is told of once while it lies there, also by later starts. `moved` are folders that the program is about to put back. */
  async tell(company: string, rooms: readonly RoomItem[], moved: ReadonlySet<string>): Promise<void> {
    const { disk, folders, boxes, preference } = this.parts;
    const places = new Map(rooms.map((room) => [room.roomId, disk.localPath(room)]));
    for (const [id, path] of places) this.owners.set(path, id);
    if (boxes.isSilent) return;
    const known = new Set([...places.values(), ...moved]);
    const strays: string[] = [];
    const names = new Set(await listNames(company).catch(() => []));
    if (names.size === 0) return;
    for (const name of names) {
      const path = join(company, name);
      if (!known.has(path) && (await folders.isMembersOwn(path).catch(() => false))) strays.push(path);
    }
    const spaceOf = (path: string): string => basename(places.get(this.owners.get(path) ?? "") ?? "");
    const told = new Set(await preference.get<readonly string[]>(toldKey));
    const fresh = strays.filter((path) => !told.has(path));
    // Once the member has cleared a space's old folder away, some program may make it anew, and they would wait for what is in it.
    const cleared = [...told].filter((path) => spaceOf(path) !== "" && !names.has(basename(path)));
    if (fresh.length === 0 && cleared.length === 0) return;
    for (const path of cleared) told.delete(path);
    await preference.set(toldKey, [...told, ...fresh]);
    const others = fresh.filter((path) => spaceOf(path) === "");
    if (others.length > 0) boxes.showForStrays(others.map((path) => basename(path)));
    for (const path of fresh) if (spaceOf(path) !== "") boxes.showForFormerName(basename(path), spaceOf(path));
  }
}
