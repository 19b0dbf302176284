import { createHash } from "node:crypto";
import { pageChannels } from "@/common/constants/pageChannels";
import type { MainServiceCalls } from "@/common/contract/mainService";
import { shellModuleKinds, type CopiedContent } from "@/common/contract/shellModules";
import { MsgType } from "@/common/ipc/MsgType";
import { log, Logger, type LogLine } from "@/common/logsink";
import type { Clipboard, MemberTable } from "@/desktop/types";
import { CommonController } from "@/main/calls/CommonController";
import { showOpenDialog, type ChoiceKind } from "@/main/windows/fileDialogs";
import { windowMeant } from "@/main/windows/windowMeant";
import { bareNames } from "@/main/calls/mainService";
import { openAppLogsData } from "@/main/calls/openAppLogsData";
import { showInFolder } from "@/main/calls/showInFolder";
import { ThirdPartyAppChecker } from "@/main/halyx/ThirdPartyAppChecker";
import { readSystemProxies } from "@/main/lib/readSystemProxies";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";

/** What own pages may call of the shell by name, whichever face they belong to. */
export function createShellModules(shell: Shell, mainService: MainServiceCalls) {
  const { desktop } = shell;
  const { app, clipboard, dialogs, system } = desktop;
  return {
    LoginWindowController: shell.loginWindow,
    CommonWindowController: shell.commonWindows,
    appConnectionManager: shell.halyx,
    loginAccount: shell.account,
    settingController: shell.settings,
    CommonController: new CommonController(app, desktop.sessions.default.cookies),
    mainService: bareNames(mainService),
    ThirdPartyAppChecker: new ThirdPartyAppChecker(desktop.windowsApi, shell.halyx),
    LaunchProcessWatcher: shell.launchWatcher,
    DBFatalErrorHelper: shell.databases,
    windowsPlatformApi: desktop.windowsApi,
    clipboard: {
      writeText: (text) => clipboard.write({ text }),
      writeFormat: (text, format) => clipboard.write({ formats: { [format]: Buffer.from(text) } }),
      readText: () => clipboard.readText(),
      readHtml: () => clipboard.readHtml(),
      read: () => readCopied(clipboard),
      digest: async () =>
        createHash("sha256")
          .update(JSON.stringify(await readCopied(clipboard)))
          .digest("hex"),
      write: ({ image, ...texts }) =>
        clipboard.write({ ...texts, ...(image && { image: Buffer.from(image.replace(/^[^,]*,/, ""), "base64") }) }),
      paste: async () => windowMeant(desktop)?.page.paste(),
    },
    systemShell: {
      showInFolder: (path) => showInFolder(system, path),
      notify: (notification) => system.notify(notification),
    },
    nativeDialog: {
      showMessageBox: (box) => dialogs.messageBox(windowMeant(desktop) ?? null, box),
      showErrorBox: (title, text) => dialogs.errorBox(title, text),
    },
  } satisfies Partial<ShellModuleTable>;
}

const [cardFormat, halyxFormat] = ["nimbraCardUrl", "Halyx Message"] as const;

async function readCopied(clipboard: Clipboard): Promise<CopiedContent> {
  const copied = await clipboard.snapshot([cardFormat, halyxFormat]);
  return {
    text: copied.readText(),
    html: copied.readHtml(),
    image: copied.readImage(),
    files: copied.readFiles(),
    card: Buffer.from(copied.readFormat(cardFormat)).toString(),
    isOfHalyx: copied.has(halyxFormat),
  };
}

/** Everything that own pages read of the shell by name. */
export function publishToPages({ base, desktop: { published } }: Shell, modules: ShellModuleTable): void {
  for (const [key, kinds] of Object.entries(shellModuleKinds))
    published.setObject(`mainProcessModule.${key}`, modules[key as keyof ShellModuleTable], membersOf(kinds));
  published.setObject("BaseController", base, { getConfig: "call", getNodeServerState: "call" });
  published.set("launchAfterLoginPage", false);
  published.set("mainWindowShownTime", 0);
  published.set("halyxLanguage", "");
  published.set("serverBase", "");
  published.set("systemProxies", readSystemProxies(process.env));
}

/** A page can name what is missing; its call is then refused. */
const membersOf = (kinds: Readonly<Record<string, MemberTable[string] | "missing">>): MemberTable =>
  Object.fromEntries(Object.entries(kinds).map(([member, kind]) => [member, kind === "missing" ? "call" : kind]));

/** What pages send to the shell as a whole. */
export function listenToPages(shell: Shell): void {
  const { mode, halyx } = shell;
  const { app, channels, dialogs } = shell.desktop;
  const logger = new Logger("main/pageRoads");
  channels.on(MsgType.MSG_LOGSINK, (_from, { level, msg }: LogLine) => log(level, ...msg));
  channels.handle(MsgType.MSG_APP_ISSTANDALONGLOGIN, () => mode.checkIsStandalongLogin());
  channels.on(pageChannels.needUpdateHalyxByQuit, () => app.quit());
  channels.on(pageChannels.updateBrowserWindowSize, ({ window }, { width, height }: { width: number; height: number }) =>
    window.setSize(width, height),
  );
  channels.handle(pageChannels.nimbra_message, (_from, ...request: Parameters<typeof halyx.appIpcRequest>) =>
    halyx.appIpcRequest(...request),
  );

  channels.handle(
    pageChannels.MSG_TRANSMIT_OPEN_DIALOG,
    ({ window }, kind: ChoiceKind, multiple?: boolean, withSize?: boolean, onMainWindow = true) => {
      const owner = onMainWindow ? shell.driveWindows.getInstanceMainWindow() : window;
      return showOpenDialog(dialogs, owner, kind, multiple, withSize);
    },
  );

  channels.on(pageChannels.openLog, () => {
    openAppLogsData(shell.desktop).catch((error: unknown) => logger.error("the log can't be packed:", error));
  });
}
