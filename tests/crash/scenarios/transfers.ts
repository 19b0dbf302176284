import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { TransformSubState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { startStandins } from "../../../standins";
import { openControl, type Control } from "../../../standins/control";
import { readStandinsFile } from "../../../standins/profile";
import type { Scenario } from "../scenario";

const spaceName = "crash";
const endStates: readonly number[] = [TransformSubState.DownloadSuccess, TransformSubState.UploadSuccess];

/** What a file of that name holds: some have several blocks. */
function contentOf(name: string): Buffer {
  // A first byte below 64, one name in four on average, gives 2,000,000 to 5,999,999 bytes.
  // Otherwise the first two bytes are the size, and since the low one is at least 64, it lies
  // between 64 and 65,535: no file is empty. The digest is repeated to fill it.
  const digest = createHash("sha256").update(name).digest();
  const sizeBytes = digest.readUInt8() < 64 ? 2_000_000 + (digest.readUInt32LE() % 4_000_000) : digest.readUInt16LE();
  return Buffer.alloc(sizeBytes, digest);
}

async function openControlOf(folder: string) {
  const file = (await readStandinsFile(folder))!;
  return { file, control: openControl(file.control) };
}

/** Completes when they have ended; fails with the first that fails. */
async function run({ MissionManager: missions }: TestMember, ids: readonly number[]): Promise<void> {
  // The listeners are in place before the start, so a mission that ends while start is still
  // running is counted too. With no ids at all nothing would ever empty the set by an event, which
  // is why the caller asks for the length first.
  const left = new Set(ids);
  const ended = new Promise<void>((done, fail) => {
    missions.on(MSG_MISSION.COMPLETE, (complete) => {
      for (const { fileItemId } of complete) left.delete(fileItemId);
      if (left.size === 0) done();
    });
    // Not filtered by id: the error of a mission outside this run rejects as well.
    missions.on(MSG_MISSION.ERROR, ({ name }, cause) => fail(new Error(`${name} fails`, { cause })));
  });
  await missions.start(ids, "Client");
  await ended;
}

async function findSpace(control: Control): Promise<{ readonly vid: string; readonly id: string }> {
  const vid = (await control.members())[0]!.vid;
  const id = (await control.spacesOf(vid)).find(({ name }) => name === spaceName)!.id;
  return { vid, id };
}

/** A member sends files up and brings a colleague's down, and retries after each end what was under way. */
export const scenario: Scenario = {
  async open(folder) {
    const standins = await startStandins({ profile: folder });
    await standins.control.addSpace((await standins.control.members())[0]!.vid, spaceName);
    mkdirSync(join(folder, "sources"));
    return () => standins.close();
  },

  async work(folder, tell) {
    const { file, control } = await openControlOf(folder);
    const member = await openMemberAt(folder, { file, control });
    const { MissionManager: missions, tables, signIn } = member;
    // The lookup of the room in the local tables, two lines on, counts on the list having been
    // fetched.
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    const space = await findSpace(control);
    const room = (await tables.rooms.getRoomByRoomId(space.id))!;

    await member.local.copies.finishTaken();
    const left = (await missions.getMissions()).filter(({ transformSubState }) => !endStates.includes(transformSubState));
    if (left.length > 0)
      await run(
        member,
        left.map(({ fileItemId }) => fileItemId),
      );
    for (const { name } of left) tell(name);

    // The source is the first thing a round writes, so the number of sources is the next unused
    // one: with "up 0" and "up 1" there, n is 2. A round cut off early leaves its number behind,
    // and its names are not told.
    for (let n = readdirSync(join(folder, "sources")).length; ; n += 1) {
      const source = join(folder, "sources", `up ${n}`);
      writeFileSync(source, contentOf(`up ${n}`));
      const upload = await new FileItemBuilder(signIn, tables).createUploadFileItem(source, room);
      await tables.files.save(upload, "test");
      const fileId = await control.putFile(space.vid, space.id, `down ${n}`, contentOf(`down ${n}`));
      // The fetch has to come between putFile and the lookup by remote id, which reads the
      // member's own tables.
      await member.lists.request.fetch(space.id, space.id);
      const download = (await tables.files.getFileItemByRemoteFileId(fileId))!;
      await missions.add(upload.local_id!, { syncType: 1 }, "Client");
      await missions.add(download.local_id!, { syncType: 0 }, "Client");
      await run(member, [upload.local_id!, download.local_id!]);
      tell(`up ${n}`);
      tell(`down ${n}`);
    }
  },

  async check(folder, told) {
    const { control } = await openControlOf(folder);
    const space = await findSpace(control);
    const onServer = new Map<string, string>();
    for (const { id, name } of await control.filesOf(space.vid, space.id)) {
      // Something appended to a name, as in "up 3(1)", counts as a second copy just like the same
      // name twice.
      if (onServer.has(name) || !/^(?:up|down) \d+$/.test(name)) throw new Error(`${name} is there twice`);
      const { sha } = await control.contentOf(id);
      if (sha !== createHash("sha1").update(contentOf(name)).digest("hex"))
        throw new Error(`${name} is another file on the server`);
      onServer.set(name, id);
    }
    const kept = join(folder, "drive", "Acme", spaceName);
    // The folder may not exist before the first download. Names with a leading dot are passed
    // over; whatever else is visible must be whole, told or not.
    const here = existsSync(kept) ? readdirSync(kept).filter((name) => !name.startsWith(".")) : [];
    for (const name of here)
      if (!readFileSync(join(kept, name)).equals(contentOf(name))) throw new Error(`${name} is not whole in the drive folder`);
    for (const name of told)
      if (!onServer.has(name) || !here.includes(name)) throw new Error(`${name} was complete, and is not there`);
  },
};
