/*
 * Gives a caller one object by which to steer and inspect a running world from outside. Ids come
 * in as decimal strings and go out as strings; between the two, calls are handed to the world's
 * services or change its company directly. Where a call acts for a person, memberOf turns the vid
 * into a member first and fails for an unknown one, and new content passes through store before a
 * file gets it. State lies in the world, so controls made over the same world see each other's
 * changes, while the Halyx is handed in separately.
 */
import { readFile } from "node:fs/promises";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { makeBoardControl } from "./boards/makeBoardControl";
import { tellOfAnnouncement, writeAnnouncement } from "./company/announcements";
import type { Member } from "./company/company";
import { uinOf } from "./company/directory";
import { memberFacts } from "./company/directoryChanges";
import { writeMessage, type NewMessage } from "./company/messages";
import { announcementText } from "./company/growAnnouncements";
import { growMany } from "./company/growEntries";
import { storeIdOf } from "./company/entryFacts";
import { Random } from "./company/random";
import { samplePopUps } from "./company/samplePopUps";
import { treeOf, type Entry } from "./company/space";
import type { Control, FileContent } from "./control";
import { editDocument } from "./documents/documentRequests";
import { noteNewDevice } from "./drive/newDevices";
import type { Halyx } from "./halyx/halyx";
import type { QrCodeServer } from "./qrCode/QrCodeServer";
import type { Cipher, Content } from "./storage/content";
import type { UpdateServer } from "./updates/UpdateServer";
import { worldOf, type World } from "./world";

/** The control of one profile: the company and its servers are everybody's, Halyx is the profile's own. */
export function makeControl(world: World, halyx: Halyx, qrCodes: QrCodeServer, updates: UpdateServer): Control {
  const { company, directory, spaces, files, access, sessions, journal, faults, storage, notices } = world;
  // The test for digits comes before BigInt, which throws its own SyntaxError for text like "12a";
  // so that ends in "no member 12a" too. The member is looked up in the world that worldOf finds
  // for the vid, which may be that of another company than the control's own.
  const memberOf = (vid: string): Member => {
    const member = /^\d+$/.test(vid) ? worldOf(world, BigInt(vid))?.company.member(BigInt(vid)) : undefined;
    if (!member) throw new Error(`no member ${vid}`);
    return member;
  };
  // Notes the stored content in the company's uploads under the member's vid, before a file refers
  // to it. The default cipher also holds when a caller passes undefined, as putFile does if no
  // cipher is given.
  const store = async (by: Member, content: FileContent, cipher: Cipher = "aes-128-cbc"): Promise<Content> => {
    const source = "path" in content ? content.path : content;
    const stored = await storage.put(storeIdOf(company.newId()), source, cipher);
    company.uploads.add({ content: stored, by: by.vid });
    return stored;
  };
  return {
    requests: async (filter = {}) => journal.find(filter),
    misbehave: async (fault) => faults.add(fault),
    behave: async () => faults.lift(),
    // A vid that nobody has fails in memberOf, so it can't reach the sessions as undefined, which
    // is what a call without a vid passes on.
    endSessions: async (vid) => sessions.end(vid === undefined ? undefined : memberOf(vid)),
    members: async () => company.members.map(({ vid, name }) => ({ vid: String(vid), name })),
    departments: async () =>
      company.departments.map(({ id, parentId, name }) => ({ id: String(id), parentId: String(parentId), name })),
    addDepartment: async (name, parentId) => String(directory.addDepartment(name, BigInt(parentId)).id),
    // Just the fields with a value are handed on, so that a missing one doesn't overwrite what the
    // department has. For { parentId: "7" } the change is { parentId: 7n }, without a name key. An
    // empty name counts as not given.
    changeDepartment: async (id, { name, parentId }) =>
      directory.changeDepartment(BigInt(id), { ...(name && { name }), ...(parentId && { parentId: BigInt(parentId) }) }),
    removeDepartment: async (id) => directory.removeDepartment(BigInt(id)),
    addMember: async (name, departmentIds) => String(directory.addMember(memberFacts(name, departmentIds.map(BigInt))).vid),
    // An empty list of departments is a value and is handed on, unlike a missing one. The other
    // fields pass as they are, even those set to undefined.
    changeMember: async (vid, { name, departmentIds, ...others }) =>
      void directory.changeMember(BigInt(vid), {
        ...others,
        ...(name && { name }),
        ...(departmentIds && { departmentIds: departmentIds.map(BigInt) }),
      }),
    removeMember: async (vid) => directory.removeMember(BigInt(vid)),
    // All new departments lie directly below the root: growDirectory(3, 10) adds 3 departments
    // with 10 members each, 30 members in all. The numbers in the names are the lengths of the
    // lists before each addition.
    growDirectory: async (departmentCount, membersEach) => {
      for (let n = 0; n < departmentCount; n += 1) {
        const { id } = directory.addDepartment(`部门 ${company.departments.length}`, company.root.id);
        for (let m = 0; m < membersEach; m += 1) directory.addMember(memberFacts(`成员 ${company.members.length}`, [id]));
      }
    },
    // A person has a vid of their own in each company, so the uin is what ties them together. All
    // worlds are searched, and the answer includes the company that the vid itself belongs to.
    companiesOf: async (vid) => {
      const uin = uinOf(memberOf(vid));
      return world.worlds.flatMap(({ company: { id, name, members } }) =>
        members.filter((one) => uinOf(one) === uin).map((one) => ({ id: String(id), name, vid: String(one.vid) })),
      );
    },
    guests: async () =>
      company.partners.flatMap(({ name: companyName, members }) =>
        members.map(({ vid, name, departmentIds: [id] }) => ({ vid: String(vid), name, companyName, departmentId: String(id) })),
      ),
    spacesOf: async (vid) => {
      const member = memberOf(vid);
      // memberOf has just found the member by the same lookup, so there is a world and the cast
      // holds. Spaces and rights are asked of that world's company, not of the control's.
      const { company: own } = worldOf(world, member.vid) as World;
      return own.spacesOf(member).map((space) => {
        const { id, name, type } = space;
        return { id, name, type, right: own.rightIn(space, member) };
      });
    },
    // The new space starts with one grant, kEdit for the root department of the control's company.
    addSpace: async (by, name) =>
      spaces.create(memberOf(by), name, [{ to: "department", id: company.root.id, right: AuthType.kEdit }]).id,
    renameSpace: async (by, spaceId, name) => spaces.rename(memberOf(by), spaceId, name),
    removeSpace: async (by, spaceId) => spaces.disband(memberOf(by), spaceId),
    shareSpace: async (by, spaceId, vid, right) =>
      void spaces.addMembers(memberOf(by), spaceId, [{ to: "member", id: BigInt(vid), right }]),
    // The list is flat and holds just what this member sees. For an entry at the top of the space,
    // parentId is the id of the space, the same value that addFile takes as folderId when none is
    // given.
    filesOf: async (vid, spaceId) => {
      const member = memberOf(vid);
      return [...treeOf(company.spaceFor(member, spaceId))]
        .filter((entry) => company.sees(member, entry))
        .map(({ id, place, facts }) => ({ id, parentId: place.id, name: facts.name, kind: facts.kind }));
    },
    addFile: async (by, spaceId, name, { folderId = spaceId, kind = EntryType.kEntryFile, sizeBytes = 0 } = {}) =>
      files.create(memberOf(by), { spaceId, folderId }, name, kind, sizeBytes).id,
    // Arguments are worked out from left to right: an unknown member fails before anything is
    // stored, and upload is called only once the content is there.
    putFile: async (by, spaceId, name, content, { folderId = spaceId, cipher } = {}) =>
      files.upload(memberOf(by), { spaceId, folderId }, name, await store(memberOf(by), content, cipher)).id,
    // The version is taken before the wait for the store, so update is told the storeId on which
    // this content was based.
    putVersion: async (by, fileId, content, cipher) => {
      const { version, facts } = company.entryFor(memberOf(by), fileId);
      files.update(memberOf(by), fileId, facts.name, await store(memberOf(by), content, cipher), version.storeId);
    },
    // Asks for no member, so rights play no part. An unknown id and an entry without a version
    // fail alike; content without digests fails with a message of its own.
    contentOf: async (fileId) => {
      const version = company.entry(fileId)?.version;
      if (!version) throw new Error(`no file ${fileId}`);
      const digests = await storage.digest(company.contentOf(version));
      if (!digests) throw new Error(`the content of ${fileId} is not complete`);
      return { ...version, ...digests };
    },
    renameFile: async (by, fileId, name) => void files.rename(memberOf(by), fileId, name),
    // Sets the name on the entry itself, past files.rename and whatever that checks. Assigning a
    // field tells the space nothing, so touch has to follow.
    setRawName: async (fileId, name) => {
      const entry = company.entry(fileId);
      if (!entry) throw new Error(`no file ${fileId}`);
      entry.facts.name = name;
      entry.space.touch(entry);
    },
    // One id goes in, so the moved entry is the first of the answer. Callers should go on with the
    // id answered here rather than with fileId.
    moveFile: async (by, fileId, spaceId, folderId = spaceId) =>
      (files.move(memberOf(by), [fileId], { spaceId, folderId })[0] as Entry).id,
    removeFile: async (by, fileId) => files.remove(memberOf(by), [fileId]),
    shareFile: async (by, fileId, vid, right) => access.share(memberOf(by), fileId, BigInt(vid), right),
    limitFile: async (by, fileId, rights) => access.limit(memberOf(by), fileId, rights),
    documentText: async (docId) => company.texts.read(docId).text,
    // The write is handed over as a function, so editDocument decides when the text changes.
    editDocument: async (by, docId, text) => editDocument(world, memberOf(by), docId, () => company.texts.write(docId, text)),
    formAnswers: async (formId) => [...company.texts.answersTo(formId)],
    makeHostile: async (docId) => void world.hostileDocuments.add(docId),
    importedFile: async (docId) => world.documentImports.fileOf(docId),
    addTemplate: async (by, docId, name) => world.templates.keep(world, memberOf(by), name, docId),
    askForFile: async (by, fileId) => access.apply(memberOf(by), fileId),
    addMessage: async (vid, message) => String(writeMessage(company, memberOf(vid), message as NewMessage)),
    // Content that begins with a brace is taken as a finished announcement and written unchanged;
    // other text goes through announcementText first. The announcement is written before anybody
    // is told of it.
    announce: async (by, spaceId, content) => {
      const space = company.spaceFor(memberOf(by), spaceId);
      writeAnnouncement(space, memberOf(by), content.startsWith("{") ? content : announcementText(content));
      tellOfAnnouncement(company, space, memberOf(by));
    },
    setVirusFlag: async (fileId, flag) => {
      const entry = company.entry(fileId);
      if (!entry) throw new Error(`no file ${fileId}`);
      entry.virusFlag = flag;
    },
    changePreview: async (fileId, habit) => void world.previews.habits.set(fileId, habit),
    // The seed joins the company's seed, the space and its change count, for example "s, 5, 12".
    // The same state thus gives the same seed, and a space that has changed since gives another.
    growFiles: async (spaceId, count) => {
      const space = company.space(spaceId);
      if (!space) throw new Error(`no space ${spaceId}`);
      growMany(new Random(`${company.seed}, ${spaceId}, ${space.changeCount}`), space, [space.creator], count);
    },
    // The merge is shallow: a nested value in the change replaces the old one whole.
    changeSettings: async (change) => {
      company.settings = { ...company.settings, ...change };
    },
    addPopUp: async (popUp) => void company.popUps.push(typeof popUp === "string" ? samplePopUps[popUp] : popUp),
    sendNotice: async (vid, notice) => notices.send(memberOf(vid), notice),
    breakNotices: async (how) => {
      notices.break(how);
      world.boardNotices.break(how);
    },
    // A path is read here, whole, into memory, whereas store hands the path itself on to the
    // storage.
    offerUpdate: async (offer, content) =>
      updates.offer({ ...offer, content: "path" in content ? await readFile(content.path) : content }),
    callBackVersion: async () => updates.callBack(),
    // The vid is checked before anything is assigned, so a failed call leaves the phone as it was.
    // An empty vid skips the check: the QR code server then takes its stranger.
    changePhone: async (change) => {
      if (change.vid) memberOf(change.vid);
      qrCodes.phone = { ...qrCodes.phone, ...change };
    },
    expireCodes: async () => qrCodes.expireCodes(),
    phoneCode: async (phone) => world.phoneCodes.get(phone) ?? "",
    noteNewDevice: async (vid) => noteNewDevice(world, memberOf(vid)),
    halyx: async () => halyx.settings,
    // As in changePhone, an unknown vid fails before the settings change. They are replaced by a
    // new object, not written into.
    changeHalyx: async (change) => {
      if (change.vid) memberOf(change.vid);
      halyx.settings = { ...halyx.settings, ...change };
    },
    sendFromHalyx: async (name, record) => halyx.send(name, record),
    askFromHalyx: (name, record) => halyx.ask(name, record),
    runHalyx: (isOn) => (isOn ? halyx.listen() : halyx.close()),
    ...makeBoardControl(world),
  };
}
