/*
 * Stores the drive's root in the registry on Windows and removes the company's entries from three
 * places of the explorer. It acts only for a signed-in account with a root and a company name, and
 * only when the two together differ from those of the last finished run.
 */
import type { RegistryValues } from "@/common/node/registry";
import { Logger } from "@/common/logsink";
import { OSUtils } from "@/common/OSUtils";
import type { AccountInfo } from "@/node/service/plugin/protocol";

const programKey = "Software\\Quorvane\\NimbraLocal";
const explorerKey = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer";
/** Favourites, navigation pane and "My Computer": earlier versions put the company's folder there. */
const placeKeys = ["Favorites", "Desktop\\NameSpace", "MyComputer\\NameSpace"].map((place) => `${explorerKey}\\${place}`);

/** Takes the company's folder out of the places that Windows' file explorer offers, and notes where the drive is. */
export class FavouriteLinks {
  private readonly log = new Logger("node/service/FavouriteLinks");
  /**
   * Kept in memory only, so the first call after each start of the program does the work again.
   */
  private lastLinkPath = "";

  constructor(
    private readonly registry: RegistryValues,
    private readonly isWindows = OSUtils.isWindows,
  ) {}

  async doWinFavouriteLinkOperation({ isAccountLogined, rootDirs: [root], corpName }: AccountInfo): Promise<void> {
    if (!this.isWindows()) return;
    if (!isAccountLogined || root === undefined)
      return this.log.info("doWinFavouriteLinkOperation: account is not logined forget it");
    if (root === "" || corpName === "") return this.log.warn("doWinFavouriteLinkOperation:  rootPath or linkName is null !");
    const linkPath = `${root}\\${corpName}`;
    this.log.info("doWinFavouriteLinkOperation:", { linkPath, last: this.lastLinkPath });
    if (linkPath === this.lastLinkPath) return this.log.info("doWinFavouriteLinkOperation:  nothing changed !");
    await this.registry.write(programKey, "UserData", root);
    for (const key of placeKeys) await this.registry.remove(key, corpName);
    // Set after the registry calls: when one of them rejects, the path stays unremembered and the
    // next call with the same account tries again.
    this.lastLinkPath = linkPath;
    this.log.info("doWinFavouriteLinkOperation:  changed !");
  }
}
