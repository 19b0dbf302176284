/*
 * Sorts dispatcher messages by their action and passes links and calls for the homepage to one
 * controller. Under MAIN_RUNNINGSCHEMAE a link is first compared with the signed-in member, and a
 * mismatch sends a message to the main window instead of following the link. Links of other
 * schemes are left alone.
 */
import { DispatcherType } from "@/common/dispatcher/DispatcherType";
import type { SchemeUrl } from "@/common/schemeUrl";
import { NimbraSchemaProtocolController } from "@/main/faces/nimbra/NimbraSchemaProtocolController";
import type { Shell } from "@/main/shell/index";

const isDriveLink = ({ protocol }: SchemeUrl): boolean => protocol.startsWith("nimbra");

/** Lets the drive obey what is meant for it, whoever gives the command. */
export function followDriveCommands(shell: Shell): void {
  const { account, dispatcher, driveWindows, loginWindow } = shell;
  const commands = new NimbraSchemaProtocolController(shell);

  /** A link for another member would show this one something that is not theirs. */
  const isForAnotherMember = ({ query: { vid } }: SchemeUrl): boolean =>
    vid !== undefined && vid !== "" && account.vid !== "" && vid !== account.vid;

  const refuse = async (): Promise<void> => {
    // While a login window is open the refused link is dropped without a word, and no main window
    // is opened over it.
    if (loginWindow.hasInstanceLoginWindow()) return;
    (await driveWindows.getOrOpenMainWindow())?.page.send("jumpToNimbraHomepageFromOtherAccount");
  };

  dispatcher.register(({ action, data }) => {
    switch (action) {
      case DispatcherType.MAIN_RUNNINGSCHEMAE:
        if (!isDriveLink(data.schemeUrl)) return;
        // With member "5" signed in, vid=23 is refused; a link without vid, or one that comes
        // while nobody is signed in, goes on to openURL.
        if (isForAnotherMember(data.schemeUrl)) void refuse();
        else commands.openURL(data.schemeUrl);
        return loginWindow.dynamicSetAppInfo(undefined, { blackboardFlag: false });
      case DispatcherType.MAIN_LAUNCHSCHEMA:
        if (isDriveLink(data.schemeUrl)) commands.openURL(data.schemeUrl);
        return;
      case DispatcherType.MAIN_NIMBRA_OPENURL:
        return commands.openURL(data.url);
      case DispatcherType.MAIN_NIMBRA_OPENMAIN:
        return commands.run(() => commands.openHomepage(data.from));
    }
  });
}
