/*
 * Turns messages from Halyx into commands of the program. `listenToHalyx` registers a handler for
 * each name through one wrapper, which makes sure of a record, awaits the handler, logs failures
 * and sends the answer. Handlers reach the rest of the program by dispatching actions, invoking
 * services or broadcasting to windows. Sessions, faces and changes of member need several steps in
 * a fixed order and have functions of their own below.
 */
import { DispatcherType, type Action } from "@/common/dispatcher/DispatcherType";
import type { PreloadedDocument } from "@/common/contract/documentServices";
import type { HalyxVidReply } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import { onMemberLeft } from "@/main/account/onMemberLeft";
import { parseSchemeUrl, type SchemeUrl } from "@/common/schemeUrl";
import type { LinkRecord } from "@/main/halyx/HalyxSocket";
import { broadcast } from "@/main/windows/broadcast";
import { openSpace } from "@/main/faces/nimbra/openSpace";
import type { Shell } from "@/main/shell/index";

/**
 * Halyx may leave out `data` or any field in it, so handlers have to supply defaults.
 */
type Message<Data> = { readonly data?: Partial<Data> };
/**
 * Fields beside `target` are passed on for the boards only.
 */
type OpenMain = { readonly target: string } & Readonly<Record<string, unknown>>;
type Place = Readonly<Record<"corpId" | "spaceId" | "folderId" | "fileId", string | number>>;

/** `ret` of an answer while nobody is signed in. */
const unlogin = -1000;
/**
 * Tells the opened face where the command came from; the boards' page receives it among its
 * parameters.
 */
const from = "winhalyx";

const openedByHalyx = (url: SchemeUrl) => ({ url, isFirstLaunch: false, isFromPipe: true }) as const;
const openDocument = (url: SchemeUrl): Action => ({ action: DispatcherType.MAIN_LETTRIO_OPENURL, data: openedByHalyx(url) });
const openBoard = (url: SchemeUrl): Action => ({ action: DispatcherType.MAIN_CHALKRA_OPENURL, data: openedByHalyx(url) });

/** Messages that carry a link: the only scheme that each may bring, and the command that it is. */
const linkMessages: Readonly<Record<string, readonly [protocol: string, command: (url: SchemeUrl) => Action]>> = {
  halyx_opendocs: ["lettriolocal:", openDocument],
  halyx_createLettrioFromConv: ["lettriolocal:", openDocument],
  halyx_createLettrio: ["lettrio:", openDocument],
  halyx_openFormTemplate: ["lettrio:", (url) => ({ action: DispatcherType.MAIN_FORM_OPENURL, data: openedByHalyx(url) })],
  halyx_openpreview: ["nimbra:", (url) => ({ action: DispatcherType.MAIN_NIMBRA_OPENURL, data: { url } })],
  halyx_locationBlackboard: ["chalkra:", openBoard],
  halyx_locationPost: ["chalkra:", openBoard],
  halyx_openTasklist: ["chalkra:", openBoard],
};

/**
 * These go to the windows under their own names and with their records unchanged.
 */
const relayed = ["halyx_completeComment", "halyx_unreadCountChange", "halyx_closeDiscussWindow"] as const;

/** Obeys what Halyx sends of its own accord, and answers it when it has asked for that. */
export function listenToHalyx(shell: Shell): void {
  const { desktop, dispatcher, halyx, invoke, transport } = shell;
  const log = new Logger("halyxMessages");

  // `R` is only what the caller expects: nothing is checked beyond the record being an object, so
  // a null arrives as {}. If `handle` throws, the error is logged and Halyx gets no answer, even
  // if it has asked for one.
  const on = <R>(name: string, handle: (record: R) => unknown): void => {
    const follow = async (received: unknown): Promise<void> => {
      const record = (typeof received === "object" && received !== null ? received : {}) as LinkRecord;
      log.info(name, record);
      const answer = await handle(record as R);
      const { ac_id: id, is_encrypted: wasEncrypted = 1 } = record;
      // An `ac_id` of "x1" on "nimbra_getLoginInfo" is answered as "nimbra_getLoginInfo-x1";
      // without an id nothing is sent. The handler's fields are spread last, so its own
      // `is_encrypted` wins over the one asked for.
      if (typeof id === "string" && id !== "")
        await transport.send(`${name}-${id}`, { is_encrypted: wasEncrypted, ...(answer as LinkRecord | undefined) });
    };
    transport.on(name, (record) => {
      follow(record).catch((error: unknown) => log.error(`${name} fail`, error));
    });
  };

  onMemberLeft(shell, () => halyx.forgetServer());
  transport.onLink((isOnline) => {
    shell.account.setHalyxOnline(isOnline);
    broadcast(desktop, "HalyxAppOnlineChange", isOnline);
    // Halyx coming up starts a sign-in only when the login window has been waiting for it;
    // otherwise only the state changes.
    if (isOnline && shell.loginWindow.isWaitingForHalyx) void shell.loginWindow.openLoginWindow({ from: "followHalyxLogin" });
  });
  on<{ readonly needAutoLogin?: boolean }>("nimbra_getLoginInfo", (record) => tellSession(shell, record));
  on("halyx_didLogin", () => followMember(shell));
  // The program quits in either case, even when clearing fails. The stored login is cleared only
  // if `logout` is set, and that is awaited so that it is done before the quit. The report is not
  // waited for.
  on<Message<{ logout: boolean }>>("halyx_didLogout", async ({ data }) => {
    try {
      invoke("ReportAdminLogManager.reportAdminLog", 2).catch(() => {}); // logged by the client
      if (data?.logout) await invoke("LoginManager.clearLoginAccountInfo");
    } finally {
      desktop.app.quit();
    }
  });
  on<Message<OpenMain>>("halyx_openmain", ({ data }) => openMain(shell, data));
  on<{ readonly docList?: unknown }>("halyx_preFetchLettrio", ({ docList }) => {
    const documents = (Array.isArray(docList) ? docList : []) as ReadonlyArray<Partial<PreloadedDocument> | null>;
    // Entries that are null or have no `docId` drop out: [null, { docId: 7 }] gives [{ docId: "7",
    // shareCode: "" }]. If none is left, the service is not called.
    const wanted = documents.flatMap((one) => (one?.docId ? [{ docId: String(one.docId), shareCode: one.shareCode ?? "" }] : []));
    if (wanted.length > 0) invoke("DocManager.preloadFetchDocsContent", wanted).catch(() => {}); // logged by the client
  });
  on<Message<Place>>("halyx_openSpace", async ({ data = {} }) => {
    // Ids come as numbers or texts, and a missing one becomes an empty text.
    const text = (id: string | number = ""): string => String(id);
    const [corpId, spaceId] = [text(data.corpId), text(data.spaceId)];
    const [folderId, fileId] = [text(data.folderId), text(data.fileId)];
    if (shell.account.hasLogined) return openSpace(shell, { corpId, spaceId, folderId, fileId });
    // As a link the command waits for the sign-in.
    const query = { corpid: corpId, spaceid: spaceId, folderid: folderId, fileid: fileId };
    // Built in the form that a parsed link has, so the dispatcher treats it like one that was
    // clicked.
    const url = { protocol: "nimbra:", pathname: "/openspace", query };
    dispatcher.dispatch({ action: DispatcherType.MAIN_NIMBRA_OPENURL, data: { url } });
  });
  on<Message<{ type: number }>>("halyx_updateHalyxLangConfig", async ({ data }) => {
    // The event carries no language, so the new one has to be in place before it is emitted.
    const language = await halyx.takeLanguage(data?.type);
    shell.events.emit("language_changed");
    broadcast(desktop, "UpdateHalyxLangConfig", language);
  });
  for (const [name, [protocol, command]] of Object.entries(linkMessages))
    on<Message<{ schema: string }>>(name, ({ data }) => {
      const url = parseSchemeUrl(String(data?.schema ?? ""));
      if (url.protocol === protocol) dispatcher.dispatch(command(url));
      else log.error(`${name}: url.protocol[${url.protocol}] not support`);
    });
  for (const name of relayed) on<object>(name, (record) => broadcast(desktop, name, record));
}

/** Halyx signs the member in to its own pages of the drive. It gets the session enciphered, whatever it has asked for. */
async function tellSession(
  { account, invoke }: Shell,
  { needAutoLogin }: { readonly needAutoLogin?: boolean },
): Promise<LinkRecord> {
  // Awaited before the session is read below, so that the answer holds the renewed one.
  // `hasLogined` is looked at again afterwards because it may have changed meanwhile.
  if (account.hasLogined && needAutoLogin === true) await invoke("LoginManager.silentLogin");
  if (!account.hasLogined) return { message: "error: nimbra did not login", ret: unlogin };
  const { corpId, vid, vlSid, vlUin, vlSkey, vlHxticket, vlUinPwd } = account;
  return { is_encrypted: 1, message: "ok", ret: 0, data: { corpId, vid, vlSid, vlUin, vlSkey, vlHxticket, vlUinPwd } };
}

/** Halyx wants a face of the program on the screen. */
async function openMain(shell: Shell, { target = "", ...fields }: Partial<OpenMain> = {}): Promise<void> {
  const { dispatcher, driveWindows, endHiddenStart, halyx, launchWatcher, store } = shell;
  const answer = () => halyx.winEventPromise("halyx_openmain", { msg: "ok", target, is_encrypted: 0 }, { needCallback: false });
  // Documents are refused like an unknown face when the settings have them opened by an external
  // program.
  const isForDocuments = target === "lettrio" && !store.state.config.openDocWithExternal;
  const isForBoards = target === "blackboard";
  // Thrown before `endHiddenStart`, so a request that cannot be met leaves a hidden program
  // hidden. The wrapper logs it, and `answer` is not reached.
  if (target !== "nimbra" && !isForDocuments && !isForBoards) throw new Error(`this build has no "${target}"`);
  endHiddenStart();
  if (isForDocuments) {
    const data = { from, isFirstLaunch: false, schemeStartTime: Date.now() } as const;
    dispatcher.dispatch({ action: DispatcherType.MAIN_LETTRIO_OPENMAIN, data });
    await answer();
    return;
  }
  if (isForBoards) {
    // { newpost: false } reaches the boards as { from: "winhalyx", newpost: "false" }.
    const texts = Object.entries(fields).map(([name, value]) => [name, String(value)]); // as a link has them
    const data = { params: { from, ...Object.fromEntries(texts) }, isFirstLaunch: false, schemeStartTime: Date.now() } as const;
    dispatcher.dispatch({ action: DispatcherType.MAIN_CHALKRA_OPENMAIN, data });
    await answer();
    return;
  }
  const isOpen = driveWindows.getInstanceMainWindow() !== undefined;
  if (!isOpen) void launchWatcher.startWatch(); // the page of an open one has told its success before
  // An open window that is not active is brought up directly. Without a window, or with an active
  // one, the dispatcher gets the command.
  if (isOpen && !driveWindows.isMainWindowActive()) driveWindows.openMainWindow();
  else dispatcher.dispatch({ action: DispatcherType.MAIN_NIMBRA_OPENMAIN, data: { from } });
  await answer();
}

/** Halyx has signed a member in, the one we know or another. */
async function followMember({ halyx, account, commonWindows, loginWindow, invoke }: Shell): Promise<void> {
  let reply: HalyxVidReply;
  try {
    reply = await halyx.halyx_getVid({ isNotNeedCode: true });
  } catch {
    // If Halyx cannot be asked, a member who is signed in stays so; only a login window that is
    // already there is led on.
    if (loginWindow.hasInstanceLoginWindow()) await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
    return;
  }
  await halyx.halyx_getHalyxProxyConfig(); // it may have changed with the member
  // Of the results other than 0, only -2 leads to a new sign-in; the others change nothing.
  if (reply.ret === -2) {
    void commonWindows.closeAllWindows();
    await loginWindow.openLoginWindow({ from: "loginOpenDisk" });
    return;
  }
  if (reply.ret !== 0) return;
  const vid = reply.data?.vid ?? "";
  // With nobody signed in, or a login window still open, the sign-in follows Halyx. Otherwise the
  // vids are compared as texts: 22 against "22" changes nothing, while "23" sends the member back
  // to the login page.
  if (!account.hasLogined || loginWindow.hasInstanceLoginWindow())
    await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
  else if (vid !== "" && String(vid) !== account.vid)
    await invoke("LoginManager.forceToLoginPage", "loginOutBecauseOfConflictWithHalyx");
}
