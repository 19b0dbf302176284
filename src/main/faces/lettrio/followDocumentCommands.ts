import { DispatcherType } from "@/common/dispatcher/DispatcherType";
import type { SchemeUrl } from "@/common/schemeUrl";
import { isMembersChoice } from "@/common/wire/documents";
import type { HotRunHelper } from "@/main/faces/lettrio/HotRunHelper";
import type { LettrioSchemaProtocolController } from "@/main/faces/lettrio/LettrioSchemaProtocolController";
import type { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { Shell } from "@/main/shell/index";

type Face = {
  readonly windows: LettrioWindowController;
  readonly commands: LettrioSchemaProtocolController;
  readonly hotRun: HotRunHelper;
};

/** Anybody can write a link. Only Halyx knows which chat the member comes from. */
const fromAnybody = ({ query, ...url }: SchemeUrl): SchemeUrl => ({
  ...url,
  query: Object.fromEntries(Object.entries(query).filter(([name]) => !isMembersChoice(name))),
});

const isDocumentLink = ({ protocol }: SchemeUrl): boolean => protocol.startsWith("lettrio");

/** Lets the documents' windows obey what is meant for them, whoever gives the command. */
export function followDocumentCommands(shell: Shell, { windows, commands, hotRun }: Face): void {
  const { account, dispatcher, loginWindow, store } = shell;

  /** A link for another member would show this one something that is not theirs. */
  const isForAnotherMember = ({ query: { vid } }: SchemeUrl): boolean => Boolean(vid && account.vid && vid !== account.vid);
  const refuse = async (): Promise<void> => {
    if (loginWindow.hasInstanceLoginWindow()) return;
    (await windows.getOrOpenMainWindow())?.page.send("jumpToLettrioHomepageFromOtherAccount");
  };

  dispatcher.register(({ action, data }) => {
    if (store.state.config.openDocWithExternal) return; // documents have no windows of ours
    switch (action) {
      case DispatcherType.MAIN_RUNNINGSCHEMAE:
      case DispatcherType.MAIN_LAUNCHSCHEMA: {
        const isLaunch = action === DispatcherType.MAIN_LAUNCHSCHEMA;
        if (!isDocumentLink(data.schemeUrl)) return;
        if (!isLaunch && isForAnotherMember(data.schemeUrl)) return commands.run(refuse);
        commands.openURL(fromAnybody(data.schemeUrl), isLaunch);
        return loginWindow.dynamicSetAppInfo(undefined, { lettrioFlag: true });
      }
      case DispatcherType.MAIN_LETTRIO_OPENURL:
      case DispatcherType.MAIN_FORM_OPENURL:
        return commands.openURL(data.url, data.isFirstLaunch);
      case DispatcherType.MAIN_LETTRIO_OPENMAIN:
        commands.run(() => hotRun.updateLettrioOpenCounts());
        return commands.run(() => commands.openMain(data.from));
    }
  });
}
