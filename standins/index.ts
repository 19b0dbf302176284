import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { issueServerCertificate } from "./certificates";
import { addSamplePosts } from "./boards/addSamplePosts";
import { addSampleFiles } from "./company/addSampleFiles";
import type { Company } from "./company/company";
import { ControlServer } from "./controlServer";
import { DriveServer } from "./drive/driveServer";
import { chooseLastingPort } from "./listenOnLoopback";
import { keepMemory, readMemory } from "./memoryFile";
import { claimProfile, removeStandinsFile, writeStandinsFile } from "./profile";
import { ReportServer } from "./reports/reportServer";
import { Seats, type Seat } from "./seats";
import { UpdateServer } from "./updates/UpdateServer";
import { growMemory, openWorld } from "./world";

type StandinsOptions = {
  /** The client's profile folder: `standins.json` appears there once everything answers. */
  readonly profile: string;
  /** The same seed grows the same company, for a profile whose stand-ins have none yet. */
  readonly seed?: string;
  /** The first port to try; the system chooses when absent. */
  readonly fromPort?: number;
  /** The process that they end with. */
  readonly parentPid?: number;
};

export type Standins = Seat & {
  readonly company: Company;
  /** Seats a further member: a client with that profile then shares the servers with the first. */
  readonly join: (profile: string) => Promise<Seat>;
};

export class AlreadyRunning extends Error {}

/**
 * Starts what the client meets outside: a member's Halyx and the company's servers, with a sample company in them that goes on
 * where the profile's last stand-ins left it.
 */
export async function startStandins({ profile, seed = "sample", fromPort = 0, parentPid }: StandinsOptions): Promise<Standins> {
  await mkdir(profile, { recursive: true, mode: 0o700 });
  const giveUp = await claimProfile(profile);
  if (!giveUp) throw new AlreadyRunning(`the stand-ins of ${profile} run already`);
  const undos = [giveUp];
  const close = async (): Promise<void> => {
    for (const undo of undos.splice(0).reverse()) await undo();
  };
  try {
    const remembered = readMemory(profile);
    const memory = remembered ?? growMemory(seed);
    const world = openWorld(memory, join(profile, "standins", "storage"));
    if (!remembered) await addSampleFiles(world);
    undos.push(keepMemory(profile, memory, world.journal));
    const storage = memory.storage.port > 0 ? world.storage.address() : undefined; // uploads go on without asking for it anew
    const certificate = await issueServerCertificate();
    const driveServer = new DriveServer(world, certificate);
    undos.push(() => driveServer.close());
    const drivePort = await driveServer.listen(fromPort || memory.drive.port || chooseLastingPort());
    memory.drive.port = drivePort;
    if (!remembered) await addSamplePosts(world); // they name the server's address
    const controlServer = new ControlServer((joining) => seats.open(joining));
    undos.push(() => controlServer.close());
    await controlServer.listen(fromPort && drivePort + 1);
    const reportServer = new ReportServer(world.journal);
    undos.push(() => reportServer.close());
    const reports = await reportServer.listen(fromPort && drivePort + 2);
    const updateServer = new UpdateServer();
    undos.push(() => updateServer.close());
    const updates = await updateServer.listen(fromPort && drivePort + 3, join(profile, "standins", "installed"));
    const drive = { port: drivePort, authority: certificate.authority };
    const seats = new Seats(world, drive, controlServer, { reports, updates }, updateServer);
    undos.push(() => seats.closeAll());
    const seat = await seats.open(profile);
    await storage;
    undos.push(() => removeStandinsFile(profile));
    await writeStandinsFile(profile, { ...seat.file, parentPid });
    return { ...seat, company: world.company, join: (joining) => seats.open(joining), close };
  } catch (error) {
    await close();
    throw error;
  }
}
