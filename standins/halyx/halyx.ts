/*
 * Plays a messenger for the clients at a Unix socket, in JSON messages that each end with a
 * newline. Arriving text is cut into lines by welcome, parsed by read and passed to handle. There
 * a line either settles a question that ask has put, or counts as a request: a misdeed or the
 * regular answer decides the outcome, which is journaled first and then carried out. Settings are
 * looked up when an answer is made, so a change shows in the next one.
 */
import { createServer, type Server, type Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import type { LinkKeys, LinkMessage } from "@/common/wire/halyxLink";
import { Refusal, type Company } from "../company/company";
import type { Misdeed } from "../faults";
import { worldOf, type World } from "../world";
import { decipher, encipher } from "./cipher";
import { contactAnswers } from "./contacts";
import type { HalyxSettings } from "./settings";

type LinkRecord = Readonly<Record<string, unknown>>;

/** What stands in `data` of the answer, by request. */
export type Answers = Readonly<Record<string, (record: LinkRecord) => unknown>>;

/**
 * An object with ret goes out under the plain answer name, even when ret is not 0; a failure goes
 * out under that name with "-error" added. The two words send nothing: "cut" drops the connection,
 * "silence" leaves it open.
 */
type Outcome =
  | { readonly ret: number; readonly message: string; readonly data: unknown }
  | { readonly failure: string }
  | "cut"
  | "silence";

/**
 * A fault that is not empty says why the request can't be answered; it becomes the failure that
 * the client is told.
 */
type Request = { readonly name: string; readonly record: LinkRecord; readonly isEncrypted: boolean; readonly fault: string };

const answerLimitMs = 5_000;
const nobodySignedIn = -1;
const driveNotOpen = -2;

/** Halyx would show something or pass it on; here the record of the request is all there is to see. */
const shownOnly = [
  "halyx_addHalyxTodo",
  "halyx_debugForwardDialogMixinOperation",
  "halyx_destroyDiscussWindow",
  "halyx_forward2SpecialHalyxConv",
  "halyx_forwardBlackboard",
  "halyx_forwardDocumentsToHalyx",
  "halyx_forwardTasklist",
  "halyx_hideOneDiscussWindow",
  "halyx_monitor",
  "halyx_monitorBlackboard",
  "halyx_notifyPush",
  "halyx_openPage",
  "halyx_openWebAdmin",
  "halyx_openmain",
  "halyx_showDiscussWindow",
  "halyx_showForwardDialogForLettrio",
  "halyx_showRobotProfile",
  "halyx_viewProfile",
];

/** The host messenger of one member, at a Unix socket. */
export class Halyx {
  private readonly server: Server;
  private readonly clients = new Set<Socket>();
  private readonly answers: Answers;
  /**
   * By the full name that the client's answer will carry, such as "NAME-h1", so that handle can
   * tell an answer from a request.
   */
  private readonly waiting = new Map<string, (answer: unknown) => void>();
  private asked = 0;
  private socketPath = "";

  constructor(
    private readonly world: World,
    private readonly keys: LinkKeys,
    /** Outlives this Halyx. */
    private readonly own: { settings: HalyxSettings },
  ) {
    this.answers = {
      ...Object.fromEntries(shownOnly.map((name) => [name, () => ({})])),
      halyx_getHalyxProxyConfig: () => {
        const { proxy } = this.settings;
        // An empty password stays empty; only a real one is enciphered, with a key other than the
        // link's.
        return { ...proxy, password: proxy.password && encipher(proxy.password, keys.proxyPassword) };
      },
      halyx_getHalyxAdminServerConfig: () => this.settings.adminServer,
      halyx_getHalyxLangConfig: () => ({ type: this.settings.language }),
      halyx_getHalyxFontConfig: () => ({ type: this.settings.fontSize }),
      halyx_getHalyxVersion: () => ({ version: this.settings.version }),
      halyx_getEncryptMode: () => ({ cryptType: this.settings.cryptType }),
      halyx_nimbraDownloadPath: () => this.settings.downloadPath,
      halyx_getCustomName: () => this.settings.customName,
    };
    this.server = createServer((client) => this.welcome(client));
  }

  get settings(): HalyxSettings {
    return this.own.settings;
  }

  /**
   * Written into the object that the caller handed over, so the change is still there for a later
   * Halyx that is given the same object.
   */
  set settings(settings: HalyxSettings) {
    this.own.settings = settings;
  }

  /** Again at the same place after it was closed. */
  async listen(socketPath = this.socketPath): Promise<void> {
    this.socketPath = socketPath;
    if (!this.server.listening)
      await new Promise<void>((resolve, reject) => this.server.once("error", reject).listen(socketPath, resolve));
  }

  async close(): Promise<void> {
    if (!this.server.listening) return;
    // The server stops accepting first, so no client can slip in after the loop. Its callback
    // comes only once every connection has ended, hence the clients are destroyed before the wait.
    const closed = new Promise((resolve) => this.server.close(resolve));
    for (const client of this.clients) client.destroy();
    await closed;
  }

  /** Sends a message of Halyx's own to every client on the link and answers how many there are. */
  send(name: string, record: object): number {
    for (const client of this.clients) this.write(client, name, record, true);
    return this.clients.size;
  }

  /** Sends it with an id, under which the client answers. */
  ask(name: string, record: object): Promise<unknown> {
    // The first question gets "h1", the next "h2". The id is put in after the caller's fields and
    // so replaces an ac_id among them. With several clients the first answer settles the promise;
    // with none it rejects when the limit is reached.
    const id = `h${++this.asked}`;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(`${name} is not answered`)), answerLimitMs);
      this.waiting.set(`${name}-${id}`, (answer) => {
        clearTimeout(timer);
        resolve(answer);
      });
      this.send(name, { ...record, ac_id: id });
    });
  }

  private write(client: Socket, name: string, record: unknown, isEncrypted: boolean): void {
    const message: LinkMessage = isEncrypted
      ? { name, cipher: encipher(JSON.stringify(record), this.keys.link) }
      : { name, record };
    // JSON escapes line breaks inside strings, so the newline added here can only mean the end of
    // the message.
    client.write(`${JSON.stringify(message)}\n`);
  }

  private welcome(client: Socket): void {
    this.clients.add(client);
    client.once("close", () => this.clients.delete(client));
    client.on("error", () => client.destroy()); // a client that was killed
    // The start of a line whose end has not arrived yet. If "ab" comes and then "c\nd", the first
    // chunk handles nothing, the second handles "abc" and keeps "d".
    let unfinished = "";
    client.setEncoding("utf8").on("data", (text: string) => {
      const lines = (unfinished + text).split("\n");
      unfinished = lines.pop() ?? "";
      // Not awaited: a request that is being delayed does not hold up the ones behind it, so
      // answers may overtake each other.
      for (const line of lines) void this.handle(client, this.read(line));
    });
  }

  private read(line: string): Request {
    // Declared outside the try so that a failure keeps what was learned before it. When only the
    // deciphering fails, the client still gets its error under the right name and enciphered.
    let [name, isEncrypted] = ["", false];
    try {
      const message = JSON.parse(line) as LinkMessage;
      [name, isEncrypted] = [message.name, "cipher" in message];
      const record = ("cipher" in message ? JSON.parse(decipher(message.cipher, this.keys.link)) : message.record) as LinkRecord;
      const isInTheClear = !isEncrypted && record["is_encrypted"] === 1;
      return { name, record, isEncrypted, fault: isInTheClear ? "the record should have been enciphered" : "" };
    } catch (error) {
      return { name, record: {}, isEncrypted, fault: `not understood: ${String(error)}` };
    }
  }

  private async handle(client: Socket, { name, record, isEncrypted, fault }: Request): Promise<void> {
    // Answers to our own questions leave here, before faults and journal, which are for requests
    // only.
    const takeAnswer = this.waiting.get(name);
    if (takeAnswer) {
      this.waiting.delete(name);
      return takeAnswer({ ...record, isEncrypted });
    }
    const misdeed = this.world.faults.take("halyx", name);
    if (misdeed?.kind === "delay") await delay(misdeed.delayMs);
    // Misdeeds such as "delay", "twice" and "text" give undefined here, so the regular answer is
    // still worked out and journaled; they change only when or how it is sent.
    const outcome = this.misbehave(misdeed) ?? this.answer(name, record, fault, misdeed?.kind === "runOut");
    this.world.journal.add({
      peer: "halyx",
      name,
      vid: this.settings.vid,
      sent: record,
      cookies: {},
      answer: typeof outcome === "string" ? outcome : "ret" in outcome ? String(outcome.ret) : outcome.failure,
      refusal: typeof outcome === "string" ? "" : "ret" in outcome ? outcome.message : outcome.failure,
    });
    // For "halyx_getVid" with ac_id 7 this is "halyx_getVid-7", and a failure goes out as
    // "halyx_getVid-7-error".
    const answerName = `${name}-${String(record["ac_id"])}`;
    if (outcome === "cut") client.destroy();
    else if (outcome === "silence") return;
    else if (misdeed?.kind === "text") client.write(`${misdeed.text}\n`);
    else if ("ret" in outcome)
      for (let left = misdeed?.kind === "twice" ? 2 : 1; left > 0; left--) this.write(client, answerName, outcome, isEncrypted);
    else this.write(client, `${answerName}-error`, outcome.failure, isEncrypted);
  }

  private misbehave(misdeed: Misdeed | undefined): Outcome | undefined {
    switch (misdeed?.kind) {
      case "ret":
        return { ret: misdeed.ret, message: "failed on demand", data: {} };
      case "status":
        return { failure: `status ${misdeed.status}` };
      case "cut":
      case "silence":
        return misdeed.kind;
      default:
        return undefined;
    }
  }

  private answer(name: string, record: LinkRecord, fault: string, isCodeStale: boolean): Outcome {
    if (fault) return { failure: fault };
    try {
      // Kept apart from the table because it alone needs to know whether the code is to be stale.
      if (name === "halyx_getVid") return { ret: 0, message: "", data: this.identify(record, isCodeStale) };
      // Put together anew for each request, since the contacts depend on the current company and
      // settings. On equal names the contacts win.
      const answers = { ...this.answers, ...contactAnswers({ company: this.company, origin: this.world.origin }, this.settings) };
      // Own names only: a request called "toString" would otherwise find the method that every
      // object inherits.
      const answer = Object.hasOwn(answers, name) ? answers[name] : undefined;
      return answer ? { ret: 0, message: "", data: answer(record) } : { failure: `unknown request "${name}"` };
    } catch (error) {
      // A Refusal is a regular answer with its own code; anything else thrown becomes a failure.
      return error instanceof Refusal ? { ret: error.ret, message: error.message, data: {} } : { failure: String(error) };
    }
  }

  /** The one that the member is signed in to. */
  private get company(): Company {
    return (worldOf(this.world, BigInt(this.settings.vid)) ?? this.world).company;
  }

  /**
   * Nobody signed in is checked before the closed drive, so -1 wins when both hold. The code is
   * left out only when isNotNeedCode is exactly true; 1 or "true" still brings one.
   */
  private identify({ isNotNeedCode }: LinkRecord, isStale: boolean): object {
    const { vid, isDriveOpen } = this.settings;
    if (vid === "") throw new Refusal(nobodySignedIn, "nobody is signed in to Halyx");
    if (!isDriveOpen) throw new Refusal(driveNotOpen, "the drive is not opened for this company");
    const identity = { vid, corpId: String(this.company.id) };
    return isNotNeedCode === true ? identity : { ...identity, ...this.world.codes.give(BigInt(vid), isStale ? 0 : undefined) };
  }
}
