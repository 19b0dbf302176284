import { createHash } from "node:crypto";
import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { orNothing } from "@/common/node/orNothing";
import type { MissionItem } from "@/node/service/transfer/MissionItem";

/** As `FileUtils.copyToTemp` names them. */
const copyName = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:\.|$)/;

/**
 * What missions leave in the drive's temporary folder. Companies of one account share it, so the company comes first in a name; the
 * version of the content comes last, so that a newer one never goes on from an older part.
 */
export class TempFiles {
  constructor(
    private readonly folder: () => string,
    private readonly corpId: string,
    private readonly startedAtMs = performance.timeOrigin,
  ) {}

  /** Its other files have names that begin with this one. */
  pathOf({ fileItemId, storeId }: Pick<MissionItem, "fileItemId" | "storeId">): string {
    const version = createHash("md5").update(storeId).digest("hex");
    return join(this.folder(), `${this.corpId}-${fileItemId}-${version}`);
  }

  async remove(missions: ReadonlyArray<Pick<MissionItem, "fileItemId" | "storeId">>): Promise<void> {
    if (missions.length === 0) return;
    const gone = new Set(missions.map((mission) => this.pathOf(mission)));
    await this.removeWhere((_id, start) => gone.has(start));
  }

  /** After a restart: parts of downloads that nobody will go on with, and copies that were on the way to their place. */
  async removeUnlessWanted(find: (fileItemId: number) => MissionItem | undefined): Promise<void> {
    await this.removeLostCopies();
    await this.removeWhere((id, start) => {
      const mission = find(id);
      return !mission?.isDownload() || mission.isDownloadSuccess() || this.pathOf(mission) !== start;
    });
  }

  /** Another profile may use the folder: what it copies now is younger than this process. */
  private async removeLostCopies(): Promise<void> {
    const folder = this.folder();
    for (const name of (await readdir(folder).catch(orNothing)) ?? []) {
      if (!copyName.test(name)) continue;
      const found = await lstat(join(folder, name)).catch(() => undefined);
      if (found?.isFile() && found.ctimeMs < this.startedAtMs) await rm(join(folder, name), { force: true });
    }
  }

  private async removeWhere(isGone: (fileItemId: number, start: string) => boolean): Promise<void> {
    const folder = this.folder();
    for (const name of (await readdir(folder).catch(orNothing)) ?? []) {
      const [start, corpId, id] = /^(\d+)-(\d+)-[\da-f]{32}/.exec(name) ?? [];
      if (start === undefined || corpId !== this.corpId || !isGone(Number(id), join(folder, start))) continue;
      await rm(join(folder, name), { force: true });
    }
  }
}
