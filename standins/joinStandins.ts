import { mkdir, rm } from "node:fs/promises";
import { request, type IncomingMessage } from "node:http";
import { dirname, resolve } from "node:path";
import { AlreadyRunning } from "./index";
import { claimProfile, readStandinsFile, removeStandinsFile, writeStandinsFile, type StandinsFile } from "./profile";

type JoinedSeat = {
  readonly file: StandinsFile;
  /** The stand-ins that gave the seat are gone. */
  readonly ended: Promise<void>;
  readonly close: () => Promise<void>;
};

/** Takes a seat for a second client, with this profile, at the stand-ins of the profile `host`. */
export async function joinStandins(profile: string, host: string, parentPid?: number): Promise<JoinedSeat> {
  const running = await readStandinsFile(host);
  if (!running) throw new Error(`no stand-ins run for ${host}`);
  await mkdir(profile, { recursive: true, mode: 0o700 });
  const giveUp = await claimProfile(profile);
  if (!giveUp) throw new AlreadyRunning(`the stand-ins of ${profile} run already`);
  try {
    const connection = await askForSeat(running.control, resolve(profile));
    const ended = new Promise<void>((done) => connection.once("close", done));
    const seat = JSON.parse(await readLine(connection)) as StandinsFile;
    const file = { ...seat, pid: process.pid, parentPid };
    await writeStandinsFile(profile, file);
    const close = async (): Promise<void> => {
      await removeStandinsFile(profile);
      connection.destroy();
      await rm(dirname(file.halyxSocket), { recursive: true, force: true }); // a killed host leaves it
      await giveUp();
    };
    return { file, ended, close };
  } catch (error) {
    await giveUp();
    throw error;
  }
}

/** Kept open for as long as the seat is wanted. */
async function askForSeat({ address, secret }: StandinsFile["control"], profile: string): Promise<IncomingMessage> {
  const headers = { authorization: `Bearer ${secret}` };
  const response = await new Promise<IncomingMessage>((done, fail) => {
    request(`${address}/join`, { method: "POST", headers, agent: false }, done)
      .once("error", fail)
      .end(JSON.stringify([profile]));
  });
  response.on("error", () => {}); // "close" follows
  if (response.statusCode !== 200) throw new Error(`no seat at the stand-ins: status ${response.statusCode}`);
  return response;
}

/** Goes on reading afterwards: only then does the connection tell its end. */
const readLine = (connection: IncomingMessage): Promise<string> =>
  new Promise((done, fail) => {
    let read = "";
    connection.setEncoding("utf8").on("data", (part: string) => {
      read += part;
      if (read.endsWith("\n")) done(read);
    });
    connection.once("close", () => fail(new Error("the stand-ins have ended")));
  });
