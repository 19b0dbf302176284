import { noFilesMark } from "@/common/constants/noFilesMark";
import { usePlatform } from "@/renderer/platform/platform";

/** Halyx pastes cards of files that begin with it. */
export const cardStart = "tknimbra://";

/** Without the marks that stand there in place of paths. */
const realFiles = (paths: readonly string[]): readonly string[] =>
  paths.filter((path) => path !== "" && path !== noFilesMark && !path.includes(cardStart));

/** The system's clipboard, as far as files go. */
export function useSystemClipboard() {
  const { Api, Logic } = usePlatform();

  async function writeOnMac(entries: readonly string[]): Promise<void> {
    const { build } = await import("plist");
    await Logic.writeClipboad(build([...entries]), "NSFilenamesPboardType");
  }

  return {
    async writeFiles(paths: readonly string[], cards: readonly string[]): Promise<void> {
      if (!Logic.isWindows()) return writeOnMac([...paths, ...cards]);
      const windows = await Api.getWindowsPlatformApi();
      if (paths.length + cards.length === 0) await windows.copyFileListToClipBoardMultiType([noFilesMark]);
      else await windows.copyFileListToClipBoardMultiType(paths, cards[0], "nimbraCardUrl");
    },
    async clearFiles(): Promise<void> {
      if (Logic.isWindows()) await (await Api.getWindowsPlatformApi()).copyFileListToClipBoard([noFilesMark]);
      else await writeOnMac([]);
    },
    /** Another program has put it there: copies of files hold none. */
    hasText: (): boolean => Logic.readClipboard("text") !== "" || Logic.readClipboard("html") !== "",
    readFiles: async (): Promise<readonly string[]> => realFiles(await Logic.readFileListFromClipBoard()),
    realFiles,
  };
}
