import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Cleanup } from "@/common/cleanup";
import { driveFolderKey } from "@/common/constants/driveFolderKey";
import type { SignInResult } from "@/common/contract/loginManager";
import type { MainServiceCalls } from "@/common/contract/mainService";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import type { InvokeShell } from "@/node/lib/invoke";
import { createServices, type Hosted } from "@/node/service";
import type { Services } from "@/node/service/ServiceHost";
import { issueServerCertificate } from "../../../standins/certificates";
import type { Member } from "../../../standins/company/company";
import { DriveServer } from "../../../standins/drive/driveServer";
import { makeWorld, type World } from "../../../standins/world";

/** What the service reports of its own accord, at any time. */
const reports = new Set(["disk/clientreport", "disk/reportadminlog", "disk/upload"]);

/** The company's drive server, over HTTPS, for a file of tests. */
export class DriveServerRig {
  readonly folder = mkdtempSync(join(tmpdir(), "nb-services-"));
  /**
   * Field order matters: this path is built from the folder made on the line above.
   */
  readonly authorityFile = join(this.folder, "authority.pem");
  port = 0;
  private server?: DriveServer;

  constructor(readonly world: World) {
    // The variable counts for the whole process, so a second rig would take it over from the
    // first.
    process.env["HOME"] = this.folder; // drive folders lie there
  }

  static async start(seed: string): Promise<DriveServerRig> {
    const rig = new DriveServerRig(makeWorld(seed));
    const certificate = await issueServerCertificate();
    writeFileSync(rig.authorityFile, certificate.authority);
    rig.server = new DriveServer(rig.world, certificate);
    // Port 0 lets the system pick a free one. The shell reads the result when it is asked for the
    // server's address, so the rig must be listening before services are started.
    rig.port = await rig.server.listen(0);
    return rig;
  }

  async stop(): Promise<void> {
    await this.server?.close();
    // Without the force option a folder that is already gone makes this throw, so stop can't be
    // called twice.
    rmSync(this.folder, { recursive: true, maxRetries: 10 }); // the last run may still be at work there
  }

  /**
   * Reports are dropped because they may arrive at any moment and would make exact comparisons of
   * request names unstable.
   */
  requestsSince = (after: number) => this.world.journal.find({ peer: "drive", after }).filter(({ name }) => !reports.has(name));
  /**
   * Taken before a step and handed to requestsSince after it. It is 0 while the journal is empty.
   */
  lastRequest = (): number => this.world.journal.find({}).at(-1)?.number ?? 0;
}

/** The shell as the services see it: it outlives them, and so do the cookies it holds. */
export class FakeShell {
  /**
   * Tests change this to let the host app have another member; the next code is given for whoever
   * is set here at that moment.
   */
  vid: bigint;
  corpId: string;
  authorityFile: string;
  hasLoginWindow = false;
  isStandalone = false;
  readonly cookies: Record<string, string> = {};
  readonly called: string[] = [];

  constructor(
    private readonly rig: DriveServerRig,
    member: Member,
    /** A test's own answers. */
    readonly answers: Partial<MainServiceCalls> = {},
  ) {
    this.vid = member.vid;
    this.corpId = String(rig.world.company.id);
    this.authorityFile = rig.authorityFile;
  }

  /**
   * The answers read the fields when they are called, so a test can change hasLoginWindow or
   * authorityFile in the middle of a run.
   */
  private readonly usualAnswers: Partial<MainServiceCalls> = {
    "mainService.getCookie": ({ name }) => this.cookies[name] ?? "",
    "mainService.getAllCookie": async () => ({ ...this.cookies, preference: "空间" }),
    "mainService.setCookie": async ({ vlUin, vlSid }) => {
      // Without a vlUin both cookies stay as they were.
      if (vlUin !== undefined) Object.assign(this.cookies, { vl_uin: vlUin, nimbra_sid: vlSid });
    },
    "mainService.updateUser": ({ vlUin, rootDirectory }) => {
      // Kept among the cookies, so getCookie can return the folder to a later run.
      if (vlUin) this.cookies[driveFolderKey(vlUin)] = rootDirectory;
    },
    "mainService.halyx_getVid": async () => {
      if (this.isStandalone) throw new Error("can not halyx_getVid in standalong version");
      const code = this.rig.world.codes.give(this.vid);
      // The id goes out as a string: a bigint can't be written as JSON, and a number could lose
      // digits.
      return { ret: 0, data: { corpId: this.corpId, vid: String(this.vid), ...code } };
    },
    "mainService.halyx_getHalyxAdminServerConfig": async () => ({
      nimbra_enable_ssl: true,
      nimbra_admin_address: "127.0.0.1",
      nimbra_admin_port: this.rig.port,
      cacert_path: this.authorityFile,
    }),
    "mainService.checkIsStandalongLogin": async () => this.isStandalone,
    "mainService.getAutoLogin": async () => true,
    "mainService.hasInstanceLoginWindow": () => this.hasLoginWindow,
  };

  readonly invoke = (async (method: keyof MainServiceCalls, params: never[]) => {
    // Recorded before the answer, so calls that fail or have no answer are listed too. An entry is
    // the short method name followed by its string arguments, joined by spaces; other arguments
    // are left out.
    this.called.push([method.replace("mainService.", ""), ...params.filter((param) => typeof param === "string")].join(" "));
    const answer = this.answers[method] ?? this.usualAnswers[method];
    // A method without an answer gives undefined. The await lets plain values and promises serve
    // alike, and an answer that throws becomes a rejection.
    return await (answer as ((...args: never[]) => unknown) | undefined)?.(...params);
  }) as unknown as InvokeShell;
}

/** One run of the local service after the other on the same profile. */
export class ServiceRuns {
  readonly userData: string;
  readonly preference: Preference;
  hosted!: Hosted;
  /** Each function is looked up when it is called, as for pages. */
  readonly services = new Proxy({}, { get: (_target, name) => this.reach(String(name)) }) as Services;
  private readonly sealer: Sealer;
  private cleanup = new Cleanup();

  constructor(
    private readonly rig: DriveServerRig,
    readonly shell: FakeShell,
  ) {
    // Lies in the rig's folder and goes with it, so no run has to delete its own profile.
    this.userData = mkdtempSync(join(rig.folder, "profile-"));
    this.sealer = new Sealer(this.userData);
    this.preference = new Preference(this.userData, this.sealer);
  }

  async start(): Promise<Services> {
    // Ends the run before, so calling start again is a restart on the same profile.
    this.stop();
    this.cleanup = new Cleanup();
    // Emptied in place because the array is shared with the shell. Afterwards it holds this run's
    // calls, including those made while the services are being created.
    this.shell.called.length = 0;
    // Belongs to this run alone: a late call from a stopped run finds its own flag set and waits
    // for good, while the next run's calls pass.
    let hasEnded = false;
    this.cleanup.add(() => (hasEnded = true));
    // No request goes out without the shell: what a stopped run still has to report must not meet the next test's faults.
    const invokeShell = ((...call: Parameters<InvokeShell>) =>
      hasEnded ? new Promise(() => {}) : this.shell.invoke(...call)) as InvokeShell;
    this.hosted = await createServices({
      paths: { name: "Nimbra", appPath: "", userData: this.userData, temp: this.rig.folder, exe: "" },
      invokeShell,
      sealer: new Sealer(this.userData),
      cleanup: this.cleanup,
      getRenderRequestMap: () => new Map(),
      plugInPorts: { lowest: 0, highest: 0 },
      preference: this.preference,
    });
    // The promise checks this proxy for a "then". It gets an object back, not a function, so the
    // proxy is handed over as it is.
    return this.services;
  }

  private reach(name: string): object {
    return new Proxy(
      {},
      {
        // The service is looked up at each access, so an object taken from services before a
        // restart reaches the new run afterwards.
        get: (_target, member) => {
          const service = this.hosted.findService(name, String(member)) as Readonly<Record<string | symbol, unknown>>;
          const value = service[member];
          // Bound to its service, or `this` would be the proxy when the caller invokes it.
          return typeof value === "function" ? value.bind(service) : value;
        },
      },
    );
  }

  stop(): void {
    // Before the first start this runs an empty Cleanup, which is why start can call stop without
    // asking.
    this.cleanup.run();
  }

  /** As the shell does it: with a code of the host app. */
  async signIn(): Promise<SignInResult> {
    return await this.services.LoginManager.followHalyxLogin(this.rig.world.codes.give(this.shell.vid));
  }
}
