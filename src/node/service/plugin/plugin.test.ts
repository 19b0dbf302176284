/*
 * Starts the plug-in's gRPC server on a loopback port and talks to it as a window of the file
 * explorer does, through a client built from the same proto definition. The member, the registry,
 * the service and the server made in beforeAll are shared, so the order of the tests counts. The
 * first one needs a service that has no drive yet, the one that calls servePlugin gives it one,
 * and those after it work with that drive until its folder is deleted. The Finder check and the
 * last test stand apart from this state and run on objects of their own.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { existsSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { credentials, loadPackageDefinition, type Client, type ClientDuplexStream, type GrpcObject } from "@grpc/grpc-js";
import { loadSync } from "@grpc/proto-loader";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import { Registry } from "@/common/node/registry";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";
import { FileExplorerPluginServer } from "@/node/service/plugin/FileExplorerPluginServer";
import { findOldVersion, killSamePortApp } from "@/node/service/plugin/otherCopies";
import { OSFileSyncInfo } from "@/node/service/plugin/OSFileSyncInfo";
import { FavouriteLinks } from "@/node/service/plugin/FavouriteLinks";
import { FinderExtension } from "@/node/service/plugin/FinderExtension";
import { PluginService } from "@/node/service/plugin/PluginService";
import { servePlugin } from "@/node/service/plugin/servePlugin";

type Notification = { readonly accountInfo?: object; readonly fileItems: ReadonlyArray<{ readonly path: string }> };
type Registrations = ClientDuplexStream<{ readonly actionType: string; readonly registerPath: string }, Notification>;
/**
 * Unary calls are looked up by their proto name and answer through a callback, while
 * ConfigNotification opens a stream in both directions.
 */
type PlugIn = Client & { ConfigNotification(): Registrations } & Record<
    string,
    (request: object, done: (error: Error | null, reply: object) => void) => void
  >;

const definition = fileURLToPath(
  new URL("../../../proto/file_explorer_plugin_service/file_explorer_plugin_service.proto", import.meta.url),
);
/**
 * With these options enum values arrive as names, field names keep the spelling of the proto file,
 * and unset fields are filled in. That last point lets the tests read fileItems of a notification
 * that only carries an account.
 */
const FileService = (
  loadPackageDefinition(loadSync(definition, { keepCase: true, enums: String, defaults: true }))[
    "fileExplorerPlugin"
  ] as GrpcObject
)["FileService"] as unknown as new (address: string, access: object) => PlugIn;

/**
 * Both servers started in these tests are given this one, and afterAll runs it once.
 */
const cleanup = new Cleanup();
const user = { vlUin: "7", nickname: "王小明" };
let member: TestMember;
let taken: Server;
let plugIn: PlugIn;
let service: PluginService;
let path: string;
let address: string;
let registry: Registry;

/**
 * The method is called on the client itself, so it keeps its receiver. An error status of the call
 * becomes a rejection.
 */
const ask = (method: string, request: object): Promise<object> =>
  new Promise((resolve, reject) => plugIn[method]!(request, (error, reply) => (error ? reject(error) : resolve(reply))));

/** Another window of the file explorer. */
function connect() {
  // Kept in the order of arrival: heard[0] is the first notification and heard.at(-1) the latest.
  const heard: Notification[] = [];
  const stream = plugIn.ConfigNotification();
  // Cancelling a stream makes it emit an error, and without a listener that error would be thrown.
  stream.on("data", (notification: Notification) => heard.push(notification)).on("error", () => {});
  return { heard, stream };
}

beforeAll(async () => {
  member = await openTestMember();
  const spaceId = await member.control.addSpace(member.colleague, "共享");
  // The rows come in this order: first the spaces, then the files in this one. localPath below
  // works from the row of a.txt, so it has to be in the tables by then.
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  const fileId = await member.control.addFile(member.colleague, spaceId, "a.txt");
  await member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId);
  path = member.local.disk.localPath((await member.tables.files.getFileItemByRemoteFileId(fileId))!);

  // Occupies the lowest port of the range, which makes the server move on. If the system hands out
  // 50000, the range is 50000 to 50005 and the client expects the server at 50001.
  taken = createServer().listen(0, "127.0.0.1");
  await once(taken, "listening");
  const { port } = taken.address() as { port: number };
  registry = new Registry(join(member.folder, "../../registry"));
  // The service knows the user from the start but has no drive; the first test shows that this
  // alone does not count as being logged in.
  service = new PluginService({ user } as never, new FavouriteLinks(registry, () => true));
  const ports = { lowest: port, highest: port + 5 };
  await new FileExplorerPluginServer({ ports, service, cleanup, shell: { run: () => {} } }).start();
  address = `127.0.0.1:${port + 1}`;
  plugIn = new FileService(address, credentials.createInsecure());
});
afterAll(async () => {
  plugIn.close();
  cleanup.run();
  taken.close();
  await member.close();
});

// Has to run before servePlugin is called on the shared service. Without a drive a download
// reports an error, whereas a refresh is still answered as started.
test("before anybody's drive is there, every question is answered", async () => {
  const undefinedStates = { versionState: "VersionState_Undefined", transformState: "TransformState_Undefined" };
  expect(await ask("GetAccountInfo", {})).toMatchObject({ isAccountLogined: false, vlUin: "", rootDirs: [] });
  expect(await ask("GetLocalFileItem", { path })).toMatchObject({ fileItem: { path, ...undefinedStates } });
  expect(await ask("DownloadFile", { path })).toEqual({ error: true });
  expect(await ask("RefreshDir", { dir: path })).toEqual({ refreshStarted: true });
});

/** Greets the server as a plug-in does, and tells how many bytes come back. */
const greet = `
  const [host, port] = process.argv[1].split(":");
  const connection = require("node:net").connect(port, host);
  let bytes = 0;
  connection.write("PRI * HTTP/2.0\\r\\n\\r\\nSM\\r\\n\\r\\n\\0\\0\\0\\x04\\0\\0\\0\\0\\0");
  connection.on("data", (data) => { bytes += data.length; connection.end(); });
  connection.on("error", () => {}).on("close", () => console.log(bytes));`;

// Only root may start a process under another uid. Where getuid does not exist, as on Windows, the
// comparison is false and the test is skipped.
test.runIf(process.getuid?.() === 0)("other accounts of the machine get no answer", async () => {
  // The child starts in "/" because another account may have no right to enter the current
  // directory.
  const greetAs = async (uid: number): Promise<number> =>
    Number((await promisify(execFile)(process.execPath, ["-e", greet, address], { uid, gid: uid, cwd: "/" })).stdout);
  // The greeting is the HTTP/2 preface with an empty SETTINGS frame, so a server that accepts it
  // sends bytes back at once. Uid 0 is the account this test runs under; for the other one the
  // connection has to close with a count of 0.
  expect(await greetAs(0)).toBeGreaterThan(0);
  expect(await greetAs(65_534)).toBe(0);
});

test("the plug-in learns where the drive is, asks for a file, and hears of it what it shows", async () => {
  const { RoomManager: spaces, FileListFetcher: lists, MissionManager: missions, local, folder, signIn } = member;
  const { disk } = local;
  const root = disk.getDriveRoot();
  const favourites = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Favorites";
  // Written before the drive is served, so that the poll further down can see the entry change.
  await registry.write(favourites, "Acme", folder);
  // The subscription must return a function, because servePlugin keeps it among those it calls
  // when the sign-in ends.
  const settings = { onUpdate: () => () => {} };
  servePlugin(service, signIn, { disk, missions, lists, spaces, userSettings: settings, shell: { openFile: () => {} } });
  const account = { isAccountLogined: true, vlUin: "7", vlSid: "", vlSkey: "", nickname: "王小明", rootDirs: [root] };
  expect(await ask("GetAccountInfo", {})).toMatchObject(account);

  // Neither window has registered a path yet, and still each one's first notification has to be
  // the account.
  const [showing, other] = [connect(), connect()];
  const accountInfo = { isAccountLogined: true, rootDirs: [root], corpName: "Acme", shortcutAction: "ShortcutActionNothing" };
  for (const { heard } of [showing, other]) await expect.poll(() => heard[0]).toMatchObject({ accountInfo });

  await expect.poll(() => registry.read(favourites, "Acme")).toBe("");

  // The second window registers the folder, then the file in it, then takes back only the folder.
  // That has to end the registration of the file below it too, which the filter on other.heard
  // checks.
  showing.stream.write({ actionType: "Register", registerPath: path });
  other.stream.write({ actionType: "Register", registerPath: folder });
  other.stream.write({ actionType: "Register", registerPath: path });
  other.stream.write({ actionType: "UnRegister", registerPath: folder });
  expect(await ask("DownloadFile", { path: folder })).toEqual({ error: false });
  expect(await ask("DownloadFile", { path })).toEqual({ error: false });
  const done = { path, versionState: "Synced_UpToDate", transformSubState: "DownloadSuccess" };
  // Earlier notifications may have no items or an earlier state, so the poll goes on until the
  // latest one reports the finished download.
  await expect.poll(() => showing.heard.at(-1)?.fileItems[0]).toMatchObject(done);
  expect(existsSync(path)).toBe(true);
  expect(await ask("GetLocalFileItem", { path })).toMatchObject({ fileItem: done });
  // Looked at only after the first window has heard the final state, when news for this one would
  // have gone out as well.
  expect(other.heard.flatMap(({ fileItems }) => fileItems).filter((item) => item.path === path)).toEqual([]);

  // One window breaks off and the other ends its stream in order; both have to count as gone
  // before isConnected turns false.
  showing.stream.cancel();
  other.stream.end();
  await expect.poll(() => service.isConnected).toBe(false);
});

test("nobody registers what lies outside the drive folder, or endless paths", async () => {
  const root = member.local.disk.getDriveRoot();
  const { stream } = connect();
  // The first three must be refused: a path elsewhere, a sibling whose name merely begins like the
  // root, and one that is too long. Only the last is accepted.
  for (const registerPath of ["/etc/passwd", `${root}1/x`, `${root}/${"x".repeat(5000)}`, path])
    stream.write({ actionType: "Register", registerPath });
  await expect.poll(() => service.isShowing).toBe(true);
  // Takes back the folder around a.txt. Had one of the refused paths been registered, isShowing
  // would stay true, as none of them lies in this folder.
  stream.write({ actionType: "UnRegister", registerPath: member.folder });
  await expect.poll(() => service.isShowing).toBe(false);
  stream.end();
  await expect.poll(() => service.isConnected).toBe(false);
});

test("names lead to rows, also with a separator at their end", async () => {
  const { folder, tables } = member;
  const root = join(folder, "..");
  const typeOf = async (place: string): Promise<number | undefined> =>
    (await OSFileSyncInfo.getOSFileSyncInfoByLocalPath(place, root, tables))?.itemType;
  const places = [`${root}/`, `${folder}/`, join(folder, "共享"), path, join(folder, "共享/none"), `${root}1/x`];
  // In the order of places: 3 for the root, 2 for the company, 1 for the space and 0 for the file.
  // An unknown name and the sibling of the root lead to no row.
  expect(await Promise.all(places.map(typeOf))).toEqual([3, 2, 1, 0, undefined, undefined]);
});

test("a folder that the plug-in opens is listed anew, and the company's comes back, but not where the drive is away", async () => {
  const { control, colleague, tables, folder } = member;
  const { space_id: spaceId } = (await tables.rooms.getRoomByCorpNameAndIndexedDriveRoomName("Acme", "共享"))!;
  const added = await control.addFile(colleague, spaceId, "b.txt");
  // Nothing here lists the space after b.txt was added, so its row can only come from this
  // refresh.
  await ask("RefreshDir", { dir: join(folder, "共享") });
  await expect.poll(() => tables.files.getFileItemByRemoteFileId(added)).toMatchObject({ name: "b.txt" });

  const root = join(folder, "..");
  rmSync(folder, { recursive: true });
  await ask("RefreshDir", { dir: root });
  await expect.poll(() => existsSync(folder)).toBe(true);
  // Now the root itself is gone, and pushing the account must not create it again. Tests that need
  // the drive folder belong above this one.
  rmSync(root, { recursive: true });
  await service.doPushWithAccountInfo();
  expect(existsSync(root)).toBe(false);
});

test("macOS is asked for its extension again and again, and for a new Finder once", () => {
  const asked: string[] = [];
  let isConnected = false;
  // The connection is asked for through a function, so a change of the variable counts from the
  // next check on.
  const extension = new FinderExtension(() => isConnected, { run: (tool) => void asked.push(tool) });
  for (let check = 0; check < 21; check += 1) extension.doCheckConnection();
  // Of 21 checks without a connection only some run a tool: pluginkit five times, and killall a
  // single time after the second of them.
  expect(asked).toEqual(["pluginkit", "pluginkit", "killall", "pluginkit", "pluginkit", "pluginkit"]);
  isConnected = true;
  extension.doCheckConnection();
  isConnected = false;
  extension.doCheckConnection();
  // The check with a connection and the one after its loss add one command between them, 6 + 1 =
  // 7.
  expect(asked).toHaveLength(7);
});

test("without a free port the server is not started, and can be later", async () => {
  const blocking = createServer().listen(0, "127.0.0.1");
  await once(blocking, "listening");
  const { port } = blocking.address() as { port: number };
  // A range of one port that is already taken: start has to resolve without serving, and the same
  // object has to be able to start later.
  const server = new FileExplorerPluginServer({
    ports: { lowest: port, highest: port },
    service,
    cleanup,
    shell: { run: () => {} },
  });
  await server.start();
  blocking.close();
  // close() returns before the port is released, so the second start waits for the event.
  await once(blocking, "close");
  await server.start();
  const client = new FileService(`127.0.0.1:${port}`, credentials.createInsecure());
  const isAnswered = new Promise((resolve) => client["GetAccountInfo"]!({}, (error) => resolve(error === null)));
  expect(await isAnswered).toBe(true);
  client.close();
});

test("on a Mac only other copies of the program make way, and members hear of other versions", async () => {
  const ended: number[] = [];
  const told: unknown[] = [];
  const system = {
    isHere: true,
    // A p line gives a process id and the c line below it the name of that process. Of 11 and 12
    // only the first bears the program's name, so only 11 may be ended.
    run: async () => ({ stdout: "p11\ncNimbra Helper\nf20\np12\ncpostgres\nf7\n" }),
    end: (pid: number) => ended.push(pid),
    listApplications: async () => ["Nimbra.app", "Nimbra 2.app", "vaultry.app", "Notes.app"],
  };
  await killSamePortApp(50_151, system);
  await findOldVersion((async (_method: string, params: unknown) => void told.push(params)) as never, system);
  expect(ended).toEqual([11]);
  // Each name found is put after a line break, so the text begins with one. The first and the last
  // application of the list are not reported.
  expect(told).toEqual([[expect.any(String), "\nNimbra 2.app\nvaultry.app"]]);
});
