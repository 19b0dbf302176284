import { sep } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { LeftPlace } from "@/node/model/db_model/user_domain_model/LeftPlace";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { leftPlaceTable } from "@/node/model/db_model/user_domain_model/tables";

/** The places that restricted entries have left. The store notes them by itself, whoever changes the rows: `noteLeftPlaces`. */
export class LeftPlaceController extends TableController<LeftPlace> {
  constructor(store: () => Promise<SQLiteHelper>) {
    super(store, leftPlaceTable);
  }

  list(spaceId: string): Promise<LeftPlace[]> {
    return this.find("space_id=?", [spaceId]);
  }

  /** Nobody has seen how something restricted has got there, or whether it has. */
  async note(places: ReadonlyArray<Omit<LeftPlace, "id">>): Promise<void> {
    if (places.length === 0) return;
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      for (const { space_id, diskPath } of places) await this.deleteWhere("space_id=? and diskPath=?", [space_id, diskPath]);
      await this.insert(places.map((place) => Object.assign(new LeftPlace(), place)));
    });
  }

  /** The member lets what is there now go up: what was at the place, below or above it, is no reason to ask any more. */
  async forgetAround(spaceId: string, place: string): Promise<void> {
    const isAround = "diskPath=? or substr(diskPath, 1, length(?))=? or substr(?, 1, length(diskPath) + 1)=diskPath || ?";
    await this.deleteWhere(`space_id=? and (${isAround})`, [spaceId, place, place + sep, place + sep, place, sep]);
  }
}
