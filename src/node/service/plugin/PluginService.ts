/*
 * Answers the explorer plug-in's gRPC calls and pushes news to it over long-lived streams. Each
 * stream registers the paths it shows, and a changed row is sent only to the streams registered
 * for that row's path. The drive is set while somebody is signed in; without it, calls get neutral
 * answers instead of errors. Account news goes to every open stream and then on to the clean-up of
 * the Windows favourites.
 */
import { sep } from "node:path";
import type { sendUnaryData, ServerDuplexStream, ServerUnaryCall, UntypedServiceImplementation } from "@grpc/grpc-js";
import type { Undo } from "@/common/cleanup";
import { Logger } from "@/common/logsink";
import { version } from "@/common/packageFacts";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import type { FavouriteLinks } from "@/node/service/plugin/FavouriteLinks";
import type { PluginDrive } from "@/node/service/plugin/PluginDrive";
import {
  describeStates,
  type AccountInfo,
  type ApplicationNotification,
  type LiteFileItem,
  type NotificationRegistration,
} from "@/node/service/plugin/protocol";

/** What a plug-in can be showing at one time. */
const mostRegistrations = 20_000;
/** In signs: no path of the disk is longer. */
const longestPath = 4096;

type Stream = ServerDuplexStream<NotificationRegistration, ApplicationNotification>;

/** Answers the plug-in of the system's file explorer, whoever is signed in, and tells it of changes. */
export class PluginService {
  /**
   * Arrow functions, because gRPC calls the handlers apart from this class and they need its
   * `this`.
   */
  readonly handlers: UntypedServiceImplementation = {
    GetAccountInfo: unary(async ({ clientType }: { readonly clientType: string }) => {
      this.log.debug("debug GetAccountInfo, request clientType is:", clientType);
      return this.describeAccount();
    }),
    GetLocalFileItem: unary(async ({ path }: { readonly path: string }) => ({
      fileItem: (await this.drive?.describe(path)) ?? describeStates(path),
    })),
    DownloadFile: unary(async ({ path }: { readonly path: string }) => ({ error: !(await this.download(path)) })),
    RefreshDir: unary(async ({ dir }: { readonly dir: string }) => {
      this.log.info("PluginService:RefreshDir", dir);
      // Not awaited: the plug-in hears at once that the refresh has begun, and a later failure
      // only reaches the log.
      this.drive?.refresh(dir).catch((error: unknown) => this.log.error("PluginService:RefreshDir error:", error));
      return { refreshStarted: true };
    }),
    ConfigNotification: (stream: Stream) => this.follow(stream),
  };
  private readonly log = new Logger("node/service/PluginService");
  private readonly streams = new Set<Stream>();
  /** Who shows an item, by its path. */
  private readonly registrations = new Map<string, Set<Stream>>();
  private drive?: PluginDrive;

  constructor(
    private readonly account: Pick<LoginAccount, "user">,
    private readonly favourites: Pick<FavouriteLinks, "doWinFavouriteLinkOperation">,
  ) {}

  get isConnected(): boolean {
    return this.streams.size > 0;
  }

  /** Until the sign-in ends. */
  serve(drive: PluginDrive): Undo {
    this.drive = drive;
    // Clears whichever drive is set, so it has to run before the next sign-in's `serve`, not after
    // it.
    return () => (this.drive = undefined);
  }

  // Pushes

  /** Never fails. */
  async doPushWithAccountInfo(): Promise<void> {
    const accountInfo = await this.describeFolders().catch((error: unknown) =>
      this.log.error("PluginService:doPushWithAccountInfo", error),
    );
    // Nothing is sent after a failure or while the company is unknown; the streams keep what they
    // were told before.
    if (!accountInfo) return;
    const notification = { notificationType: "ApplicationNotificationTypeAccountInfo", accountInfo } as const;
    for (const stream of this.streams) {
      this.log.info("PluginService:doPushWithAccountInfo, applicationNotification is: ", notification);
      stream.write(notification);
    }
    await this.favourites
      .doWinFavouriteLinkOperation(accountInfo)
      .catch((error: unknown) => this.log.error("doWinFavouriteLinkOperation", error));
  }

  /** Whether anybody wants to hear of items. */
  get isShowing(): boolean {
    // Holds only because `unregister` removes a path together with its last stream.
    return this.registrations.size > 0;
  }

  doPushWithFileItems(rows: readonly FileItem[], source = ""): void {
    this.push(rows, source);
  }

  doPushWithRoomItem(space: RoomItem): void {
    this.push([space], "RoomItem");
  }

  doPushWithCorpItem(company: CorpItem): void {
    this.push([company], "CorpItem");
  }

  private push(rows: ReadonlyArray<FileItem | RoomItem | CorpItem>, source: string): void {
    // Gathered by stream first, so each stream gets one message with all its rows instead of one
    // message per row.
    const lists = new Map<Stream, LiteFileItem[]>();
    for (const row of rows) {
      const path = this.drive?.pathOf(row) ?? "";
      // A path that nobody registered is skipped, and its row is not described at all.
      for (const stream of this.registrations.get(path) ?? []) {
        const list = lists.get(stream) ?? [];
        list.push(describeStates(path, row));
        lists.set(stream, list);
      }
    }
    for (const [stream, fileItems] of lists) {
      this.log.info(describePush(fileItems, source));
      stream.write({ notificationType: "ApplicationNotificationTypeFileItem", fileItems });
    }
  }

  // One connection of the plug-in

  private follow(stream: Stream): void {
    this.log.info("ConfigNotification new ");
    this.streams.add(stream);
    const end = (): void => {
      // One closing stream can raise several of these events; only the first finds it in the set,
      // and the rest do nothing.
      if (!this.streams.delete(stream)) return;
      this.log.info("ConfigNotification on end");
      // The bare separator stands for every path here, so nothing of the stream stays registered.
      this.unregister(stream, sep);
      stream.end();
    };
    stream.on("end", end).on("cancelled", end).on("error", end);
    stream.on("data", ({ actionType, registerPath }: NotificationRegistration) => {
      if (actionType === "Register") this.register(stream, registerPath);
      else if (actionType === "UnRegister") this.unregister(stream, registerPath);
    });
    // Gives the new stream the account's state without waiting for a change; the streams already
    // open get it again.
    void this.doPushWithAccountInfo();
  }

  private register(stream: Stream, path: string): void {
    // While no drive is set any path is taken, since there is no root to measure it by. With the
    // root `/drive`, `/drive/a` is inside, but `/drive` itself and `/drive2/a` are not.
    const isOutside = this.drive !== undefined && !path.startsWith(this.drive.root + sep);
    // The limit counts distinct paths over all streams, not the streams that show them.
    if (isOutside || path.length > longestPath || this.registrations.size >= mostRegistrations)
      return this.log.warn("PluginService: a registration is left out");
    const showing = this.registrations.get(path);
    if (showing) showing.add(stream);
    else this.registrations.set(path, new Set([stream]));
  }

  /** Everything below the folder. */
  private unregister(stream: Stream, folder: string): void {
    this.log.info("PluginService:_unRegisterDirForNotification, dir is:", folder);
    // With its separator `/drive/a` matches `/drive/a/x`, but neither `/drive/ab` nor its own
    // entry `/drive/a`.
    const start = folder.endsWith(sep) ? folder : folder + sep;
    for (const [path, showing] of this.registrations) {
      // The order of the conditions matters: the stream is taken out only where the path matches,
      // and the path goes only when that stream was its last. Deleting from a Map during its own
      // iteration is allowed and skips no other entry.
      if ((folder === sep || path.startsWith(start)) && showing.delete(stream) && showing.size === 0)
        this.registrations.delete(path);
    }
  }

  // Answers

  private async download(path: string): Promise<boolean> {
    this.log.info("PluginService:DownloadFile, from MacOS kext:", path);
    try {
      await this.drive?.download(path);
      // Read again after the wait, so a sign-in that ended meanwhile counts as a failure. True
      // says that the drive took the request without an error, also for a folder, which it leaves
      // alone.
      return this.drive !== undefined;
    } catch (error) {
      this.log.error("DownloadFile fail:", error);
      return false;
    }
  }

  /** The plug-in has no use for the session, so it does not get it. */
  private describeAccount() {
    const { drive } = this;
    const { vlUin, nickname } = this.account.user;
    const session = { vlSid: "", vlSkey: "" };
    // A known user without a drive is still reported as signed out, because there is no root to
    // name yet.
    if (vlUin === "" || !drive)
      return { isAccountLogined: false, vlUin: "", ...session, nickname: "", rootDirs: [], spaceNames: [] };
    return { isAccountLogined: true, vlUin, ...session, nickname, rootDirs: [drive.root], spaceNames: ["test1", "test2"] };
  }

  /** Undefined while somebody is signed in whose company is not known yet. */
  private async describeFolders(): Promise<AccountInfo | undefined> {
    // Held in a local, so the root below belongs to the same drive that opened the company's
    // folder, even if the sign-in changes during the wait.
    const { drive } = this;
    const always = { shortcutAction: "ShortcutActionNothing", appVersion: version } as const;
    if (this.account.user.vlUin === "") return { isAccountLogined: false, rootDirs: [], corpName: "", ...always };
    const corpName = await drive?.openCompany();
    // No drive and no company are told apart only in the log; the caller gets undefined for both.
    if (!drive || corpName === undefined) {
      this.log.warn(`there is still not ${drive ? "any corpitem" : "corpId"} now`);
      return undefined;
    }
    return { isAccountLogined: true, rootDirs: [drive.root], corpName, ...always };
  }
}

/**
 * Turns an async function into a gRPC handler with a callback: what it resolves to is the reply,
 * and a rejection becomes an error status with its text. The plug-in thus gets an answer either
 * way and isn't left waiting until its own deadline.
 */
function unary<Request, Reply>(answer: (request: Request) => Promise<Reply>) {
  return ({ request }: ServerUnaryCall<Request, Reply>, reply: sendUnaryData<Reply>): void => {
    // Both callbacks go into one `then`, so an error thrown while sending the reply does not lead
    // to a second reply.
    answer(request).then(
      (value) => reply(null, value),
      (error: unknown) => reply({ code: 13, details: String(error) }), // "internal"
    );
  };
}

/**
 * Builds one log entry of several lines, with the three states and the path of each item between
 * two frames of 80 signs.
 */
function describePush(items: readonly LiteFileItem[], source: string): string {
  const frame = "#".repeat(80);
  const title = `[${Date.now()}],  source[${source || "!not set!"}], <2> liteFileItems.length is: ${items.length}`;
  const lines = items.map(
    ({ path, versionState, transformState, transformSubState }) =>
      `## [${versionState}, ${transformState}, ${transformSubState}], ${path}`,
  );
  return [frame, `## PluginService:doPushWithFileItems, ${title} ##`, "##", ...lines, frame].join("\n");
}
