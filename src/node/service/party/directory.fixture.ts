/*
 * Runs a real party manager against a company server in the same process, so that tests can
 * compare the two sides. A request of the manager goes through `rest.post` to the endpoint's own
 * code, and the answer comes back as the text a server would send. Messages for the windows are
 * kept in `told` and wake whoever waits in `nextEnd`. After a sync, `storedRows` and `serverRows`
 * describe both directories as equal text. A test opens the rig on a folder and calls `close` at
 * the end.
 */
import { join } from "node:path";
import { stringify } from "lossless-json";
import type { InvokeShell } from "@/node/lib/invoke";
import { MapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { openTestSignIn } from "@/node/service/login/signIn.fixture";
import { createPartyManager } from "@/node/service/party/createPartyManager";
import { StoredDirectory } from "@/node/service/party/StoredDirectory";
import { encodeForm } from "@/common/encodeForm";
import type { RestManager } from "@/node/service/rest/RestManager";
import { Company } from "../../../../standins/company/company";
import { DirectoryChanges, memberFacts } from "../../../../standins/company/directoryChanges";
import { directoryEndpoints } from "../../../../standins/drive/directory";
import { readFields, readPairs } from "../../../../standins/drive/form";
import { managementEndpoints } from "../../../../standins/drive/management";
import { Sessions, type Session } from "../../../../standins/drive/sessions";
import type { World } from "../../../../standins/world";

type Form = Readonly<Record<string, unknown>>;

/**
 * Far above the largest integer that a number holds exactly. `idOf(1)` and `idOf(2)` would both
 * become 1e18 as numbers, so code that lets an id pass through one mixes up departments and fails
 * its test.
 */
export const idOf = (n: number): bigint => 10n ** 18n + BigInt(n);

/** The departments 1 > 2 > 3 with the administrator 10 and the members 11 and 12. */
const foundCompany = (): Company =>
  new Company(
    "directory",
    idOf(0),
    "Acme",
    [
      { id: idOf(1), parentId: 0n, name: "Acme" },
      { id: idOf(2), parentId: idOf(1), name: "研发" },
      { id: idOf(3), parentId: idOf(2), name: "测试" },
    ],
    [
      { vid: idOf(10), ...memberFacts("管理员", [idOf(1)]) },
      { vid: idOf(11), ...memberFacts("李雷", [idOf(2), idOf(3)]) },
      { vid: idOf(12), ...memberFacts("韩梅", [idOf(3)]) },
    ],
    [],
  );

export type DirectoryRig = Awaited<ReturnType<typeof openDirectoryRig>>;

/** A small company's directory on the server and, in that folder, with its administrator. There is no network between. */
export async function openDirectoryRig(folder: string, company = foundCompany()) {
  const server = new DirectoryChanges(company);
  const world = { company, directory: server, sessions: new Sessions(), origin: "" } as World;
  // Where both sets know a path, the directory's endpoint wins, as it is spread last.
  const endpoints = { ...managementEndpoints(world), ...directoryEndpoints(world) };
  const corpId = String(company.id);
  // The first member is the one signed in, so a company passed in by a test needs at least one
  // member, with the right one in front.
  const session = { vlUin: "7", corpId, vid: String(company.members[0]!.vid) };
  const told: string[] = [];
  // Does nothing until `nextEnd` puts a waiting promise's resolve here; messages that nobody waits
  // for still land in `told`.
  let hear = (_message: string): void => {};

  const directoryStores = new MapperConnectionHelper(folder, () => new MapperLogger([]));
  directoryStores.setContactTicket("ticket", session.vlUin);
  // Separate from the manager's own StoredDirectory but over the same stores, so tests see the
  // rows without asking the manager.
  const stored = new StoredDirectory(directoryStores, session.vlUin, corpId, session.vid);

  const rest = {
    async post(path: string, form: Form, transform = parseWithTextIds, { responseType = "" } = {}) {
      // `rig` is looked up when a request comes, so a test can replace `onRequest` at any time. A
      // promise returned there holds the answer back, and an error makes the request fail.
      await rig.onRequest(path, form);
      // Word characters right behind a leading "disk" are dropped for the lookup: "diskabc/list"
      // is found as "disk/list".
      const endpoint = endpoints[path.replace(/^disk\w+/, "disk")]!;
      const by = { member: company.members[0] } as Session;
      // Encoded and read back, so that the endpoint gets its fields from form text as it would
      // over a network, not the caller's own objects.
      const body = await endpoint.answer(readFields(readPairs(encodeForm(form)), endpoint.fields), by, "zh").body;
      // With a responseType the caller gets the raw body and a status. Otherwise the body is
      // wrapped with a head and written by lossless-json, which keeps all digits of a bigint,
      // before `transform` parses it.
      return responseType ? { status: 200, data: body } : transform(stringify({ head: { ret: 0, msg: "" }, body })!);
    },
  } as unknown as RestManager;
  const invokeShell = (async (_method: string, [message]: [string]) => {
    told.push(message);
    hear(message);
  }) as unknown as InvokeShell;

  const ask = { post: (...args: Parameters<RestManager["post"]>) => rest.post(...args) } as RestManager;
  const signIn = openTestSignIn(join(folder, "uin7.sqlite"), session, ask);
  const rig = {
    company,
    server,
    session,
    signIn,
    directoryStores,
    stored,
    /** What the windows have heard. */
    told,
    manager: createPartyManager(signIn, directoryStores, invokeShell),
    /** Happens before the server answers. */
    onRequest: (_path: string, _form: Form): unknown => undefined,

    /** Answers the message that tells its end. */
    sync(): Promise<string> {
      // The sync is started first, but `nextEnd` follows without an await between, so a message
      // sent in a later turn finds its listener.
      rig.manager.syncAddressBook();
      return rig.nextEnd();
    },

    /** Of whatever sync ends next. */
    nextEnd: (): Promise<string> => new Promise((resolve) => (hear = resolve)),

    /** The rows that pages read, in a form and order that both sides have. */
    async storedRows() {
      // Rows of other companies in the same tables are left out, since the server's side describes
      // just one.
      const ownOf = async <Row extends { readonly corpid?: string }>(table: { getAll(): Promise<Row[]> }): Promise<Row[]> =>
        (await table.getAll()).filter(({ corpid }) => corpid === corpId);
      const [departments, users, links] = await Promise.all([
        ownOf(stored.departments),
        ownOf(stored.users),
        ownOf(stored.links),
      ]);
      // The fields must stand in the same order as in `describe` below. Sorting makes the order of
      // rows in the database irrelevant.
      return {
        departments: departments.map((row) => [row.partyid, row.parentid, row.party_name, row.level, row.seq].join()).sort(),
        members: users.map(({ uin, name }) => `${uin} ${name}`).sort(),
        places: links.map(({ uin, partyid, seq }) => `${uin} ${partyid} ${seq}`).sort(),
      };
    },

    serverRows() {
      // With a vid of 0n it finds the department's own node, otherwise a member's place in that
      // department.
      const seqOf = (vid: bigint, partyId: bigint) => server.node(vid, partyId)?.seq;
      // The level is one less than the length of the department's line: a line of three gives 2.
      const describe = ({ id, parentId, name }: (typeof company.departments)[number]) =>
        [id, parentId, name, [...company.lineOf(id)].length - 1, seqOf(0n, id)].join();
      // One entry for each department: member 11 is in 2 and 3 and so has two places, each with
      // its own seq.
      const placesOf = ({ vid, departmentIds }: (typeof company.members)[number]) =>
        departmentIds.map((partyId) => `${vid} ${partyId} ${seqOf(vid, partyId)}`);
      return {
        departments: company.departments.map(describe).sort(),
        members: company.members.map(({ vid, name }) => `${vid} ${name}`).sort(),
        places: company.members.flatMap(placesOf).sort(),
      };
    },

    close: () => directoryStores.forgetContactTicket(),
  };
  return rig;
}
