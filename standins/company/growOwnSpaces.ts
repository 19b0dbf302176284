/*
 * Builds the four personal spaces of one member, each with a single grant that lets this member
 * manage it, and grows entries in the first for low values of `place`.
 */
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Member } from "./directory";
import { growEntries } from "./growEntries";
import type { Random } from "./random";
import type { Grant } from "./rights";
import { Space } from "./space";
import { firstDayS } from "./words";

/** Every member has one of each. The client knows those for online documents by their ids. */
const ownSpaces: ReadonlyArray<readonly [type: number, name: string, idOf?: (vid: bigint) => string]> = [
  [SpaceType.spaceSelf, "个人空间"],
  [SpaceType.spaceRecycle, "回收站"],
  [SpaceType.spaceDocCreate, "我创建的文档", (vid) => `d.${vid}.c`],
  [SpaceType.spaceDocOpen, "我打开的文档", (vid) => `d.${vid}.o`],
];

export function growOwnSpaces(random: Random, { vid }: Member, place: number): Space[] {
  return ownSpaces.map(([type, name, idOf]) => {
    // Drawn even where idOf gives the id instead; skipping the draw would shift the later ones and
    // change the data of the same seed.
    const id = String(random.id());
    const createdAtS = random.between(firstDayS, firstDayS + 86_400);
    const grants: Grant[] = [{ to: "member", id: vid, right: AuthType.kManage }];
    const space = new Space(idOf?.(vid) ?? id, type, vid, createdAtS, name, createdAtS, grants);
    // Places 0 to 9 get 60 entries, files and folders together; for others the space starts empty.
    if (type === SpaceType.spaceSelf && place < 10) growEntries(random, space, [vid], 60);
    return space;
  });
}
