/*
 * Gives each client profile a member of the shared company, with a Halyx, a QR code server and a
 * control of its own. `open` chooses the member, writes keys and authority into the socket folder,
 * starts the listeners and returns what a client needs to reach them. The settings stay in the
 * world under the resolved profile path and outlive the seat, whereas `taken` holds the close
 * functions of open seats.
 */
import { rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { linkKeysFile, type LinkKeys } from "@/common/wire/halyxLink";
import type { Control } from "./control";
import type { ControlServer } from "./controlServer";
import { Halyx } from "./halyx/halyx";
import { firstSettings } from "./halyx/settings";
import { makeControl } from "./makeControl";
import { makeSocketFolder, type StandinsFile } from "./profile";
import { QrCodeServer } from "./qrCode/QrCodeServer";
import type { UpdateServer } from "./updates/UpdateServer";
import { newKey, type World } from "./world";

/** One member with a Halyx and a phone of their own, and how to steer it. */
export type Seat = { readonly file: StandinsFile; readonly control: Control; readonly close: () => Promise<void> };

export class Seats {
  private readonly taken = new Map<string, Seat["close"]>();

  constructor(
    private readonly world: World,
    private readonly drive: { readonly port: number; readonly authority: string },
    private readonly controlServer: ControlServer,
    private readonly maker: Pick<StandinsFile, "reports" | "updates">,
    private readonly updates: UpdateServer,
  ) {}

  /** For the client with this profile; signs in the member of its last time, else the first who has had no seat yet. */
  async open(profile: string): Promise<Seat> {
    // Has to finish first: closing the old seat removes its folder, which may be the one made
    // next.
    await this.taken.get(resolve(profile))?.(); // of a client that was killed and is back already
    const folder = await makeSocketFolder(profile);
    const halyxSocket = join(folder, "halyx");
    const authorityFile = join(folder, "authority.pem");
    const keys: LinkKeys = { link: newKey(), proxyPassword: newKey(), token: this.world.tokenKey };
    const adminServer = {
      nimbra_enable_ssl: true,
      nimbra_admin_address: "127.0.0.1",
      nimbra_admin_port: this.drive.port,
      cacert_path: authorityFile,
    };
    const { halyxes } = this.world;
    const known = halyxes.get(resolve(profile))?.settings;
    const settings = known ?? firstSettings(this.freeMember(), adminServer, join(homedir(), "Downloads"));
    // Remembered settings still get the current drive address and authority file, as both may
    // differ from last time.
    const own = { settings: { ...settings, adminServer } };
    halyxes.set(resolve(profile), own);
    const halyx = new Halyx(this.world, keys, own);
    const qrCodes = new QrCodeServer(this.world, { vid: settings.vid, app: "halyx" });
    const control = makeControl(this.world, halyx, qrCodes, this.updates);
    const access = this.controlServer.admit(control);
    const leave = async (): Promise<void> => {
      this.controlServer.dismiss(access.secret);
      await Promise.all([halyx.close(), qrCodes.close()]);
      await rm(folder, { recursive: true, force: true });
      this.taken.delete(resolve(profile));
    };
    let left: Promise<void> | undefined;
    // Keeps the first promise, so a second call waits for the same closing instead of starting
    // another.
    const close = (): Promise<void> => (left ??= leave());
    // Registered before the remaining steps, so `closeAll` also reaches a seat whose opening fails
    // later on.
    this.taken.set(resolve(profile), close);
    await writeFile(authorityFile, this.drive.authority);
    await writeFile(join(folder, linkKeysFile), JSON.stringify(keys), { mode: 0o600 });
    // Comes after both files, so whoever can connect can also read the keys.
    await halyx.listen(halyxSocket);
    // The map keeps insertion order, so a profile keeps its address: the first ends in 2, the
    // 250th in 251, and the 251st shares 2 again.
    const peerAddress = `127.0.0.${2 + ([...halyxes.keys()].indexOf(resolve(profile)) % 250)}`;
    const signIn = { drive: adminServer, qrCode: await qrCodes.listen() };
    const file = { pid: process.pid, halyxSocket, keys, control: access, signIn, peerAddress, ...this.maker };
    return { file, control, close };
  }

  async closeAll(): Promise<void> {
    await Promise.all([...this.taken.values()].map((close) => close()));
  }

  private freeMember(): string {
    // Counts the profiles of closed seats too, so their members stay reserved for them.
    const seated = new Set([...this.world.halyxes.values()].map(({ settings }) => settings.vid));
    return this.world.company.members.map(({ vid }) => String(vid)).find((vid) => !seated.has(vid)) ?? "";
  }
}
