/*
 * Decides what happens when a link is clicked, in a message or in a notice. Plain links enter by
 * `handleLink`, and `follow` sorts them by scheme: windows of the program, web addresses,
 * commands, or the system. Notices enter by `handle`. Commands of both kinds meet in `dispatch`,
 * which gets the table of targets the sender may use, refuses what only notices may ask for,
 * passes some on to the main window, and reports the click. A target may lead back into
 * `handleLink`, so one link can carry another.
 */
import { inject, type App } from "vue";
import { HOST } from "@/common/constants/driveHost";
import { linkSchemes, schemeOf } from "@/common/linkSchemes";
import { outsideAddress } from "@/common/outsideAddress";
import type { AdvertFace } from "@/common/store/modules/advert";
import { readDocumentAddress, withoutChoices } from "@/common/wire/documents";
import { busKey, createBus } from "@/renderer/bus/bus";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { changeAdverts, isOn } from "@/renderer/links/changeAdverts";
import { isOnDriveServer } from "@/renderer/links/isOnDriveServer";
import { openAdminPage } from "@/renderer/links/openAdminPage";
import { openLinkedWindow } from "@/renderer/links/openLinkedWindow";
import { parseCustomUrl, type LinkQuery } from "@/renderer/links/parseCustomUrl";
import { toJson } from "@/renderer/links/toJson";
import { linkPlaceKey, smallDriveWindow, type SchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const logger = new Logger("renderer/modules/renderUrlSchemaAdpter");

type Target = (query: LinkQuery, face: AdvertFace) => unknown;

export function createSchemaAdpter(app: App): SchemaAdpter {
  // `inject` needs a current app, and this may run outside a component's setup. The `true` makes
  // `createBus` a factory, called only if no bus is provided.
  const { platform, store, bus, place } = app.runWithContext(() => ({
    platform: usePlatform(),
    store: useStore(),
    bus: inject(busKey, createBus, true),
    place: inject(linkPlaceKey, smallDriveWindow),
  }));
  const { Api, Logic } = platform;

  function fail(error: unknown): void {
    logger.error("error => ", error);
    // Errors for which `isTold` holds are only logged, so that the member does not get a second
    // message.
    if (!isTold(error)) overlaysOf(app).messages.toast({ type: "error", message: "打开失败，请重试" });
  }

  // ---- addresses

  async function handleLink(url: string, mode: "" | "lettrio" = ""): Promise<void> {
    // A failure ends here as a log entry and a toast; callers need no catch of their own.
    try {
      await follow(url.trim(), mode);
    } catch (error) {
      fail(error);
    }
  }

  async function follow(url: string, mode: "" | "lettrio"): Promise<void> {
    switch (schemeOf(url)) {
      case "tknimbra": {
        const { query } = parseCustomUrl(url);
        const { win = "", pagename } = query;
        // Thrown, not ignored, so that the member hears that the link led nowhere.
        if (Object.keys(query).length === 0) throw new Error("a link without a query opens no window");
        // An unknown `win` becomes "other", where `pagename` has to say which page is meant.
        return openLinkedWindow(Logic, hasOwnWindow(win) ? win : "other", pagename, query);
      }
      case "adurladpter":
        // The table for messages applies whatever page the link is on, as its text may come from a
        // colleague.
        return dispatch(url, place.face, forMessages);
      case "http":
      case "https":
        return followWebAddress(url, mode);
      default:
        // Schemes such as "file" or "javascript" end here, before the system gets to see the
        // address.
        if (!linkSchemes.some((scheme) => scheme === schemeOf(url))) throw new Error("addresses of this kind are not opened");
        return Logic.openSchemaUrl(url);
    }
  }

  async function followWebAddress(url: string, mode: "" | "lettrio"): Promise<void> {
    const address = new URL(url);
    const shown = readDocumentAddress(url);
    // With mode "lettrio" the sender vouches that this is a document, even if the address does not
    // look like one.
    const isDocument = shown?.page === "document" || shown?.page === "shareLink" || mode === "lettrio";
    const isAdminPage = address.pathname === "/disk/mngpage";
    // Ordinary web pages leave here, before the server's addresses have to be asked for.
    if (!isDocument && !isAdminPage) return Logic.openSchemaUrl(url);
    // The maker's address of a document names one of the company's, whose windows ask their own server for it.
    const isOurs = (isDocument && address.host === HOST) || (await isOnDriveServer(platform, address));
    if (!isOurs) return Logic.openSchemaUrl(url);
    if (!isDocument) return openAdminPage(platform, address);
    // This stands after the administration page, which the setting for documents must not touch.
    if (store.state.config.openDocWithExternal) return Logic.openSchemaUrl(url);
    if (shown?.page === "shareLink") return Logic.openSharedDocument(url);
    // Without a readable id, as for "/x" in mode "lettrio", the whole address serves as the id.
    const id = shown?.page === "document" ? shown.id : url;
    await Logic.openlettrio({ id, url: withoutChoices(url) }, { from: "openInWord" }).catch(() => Logic.openSchemaUrl(url)); // logged there
  }

  async function handleInnerLink(url: string): Promise<void> {
    // An address that `outsideAddress` does not accept opens nothing, and nothing is said.
    const address = outsideAddress(url);
    if (address) await Logic.openInnerBrowser(address).catch(fail);
  }

  async function handleOpenDefaultBrowser(url: string): Promise<void> {
    if (url) await Logic.openSchemaUrl(url).catch(fail);
  }

  // ---- commands

  const changeNotices: Target = (query, face) =>
    store.commit("updateAdStatusMap", changeAdverts(store.state.advert.adStatusMap, query, face));

  /** Messages may have these, too: they hold what colleagues write. */
  const forMessages: Readonly<Record<string, Target>> = {
    // A nested command comes back through `follow` and is held to this table, even if a notice
    // sent it.
    link: ({ url = "" }) => handleLink(url),
    // A colleague's page in a window of ours could pass for a part of the program.
    innerlink: async ({ url = "" }) => {
      const address = outsideAddress(url);
      if (address) await handleLink(address);
    },
    lettrio: ({ url = "" }) => handleLink(url, "lettrio"),
    // Without `win` nothing opens; an unknown one is left to `openLinkedWindow`.
    window: (query) => (query["win"] === undefined ? undefined : openLinkedWindow(Logic, query["win"], query["page"], query)),
    router({ to = "" }) {
      // Only these two entries are passed on; any other value of `to` is dropped without a word.
      const entry = toJson(to);
      if (entry === "recentSpace" || entry === "personalSpace") bus.emit("leftbar_clickSpaceFormAdpterEvent", entry);
    },
  };
  // The spread comes first, so that the entries below replace those of the same name for messages.
  const forNotices: typeof forMessages = {
    ...forMessages,
    innerlink: ({ url = "" }) => handleInnerLink(url),
    window(query, face) {
      const { win, id: spaceId, folderid: folderId, tab: focusTab } = query;
      // With a place it makes a document there at once.
      if (win === "lettrioTmlStore") return Logic.openLettrioTmlStore({ query: { focusTab, spaceId, folderId } });
      // Any other window is treated as in a message, where no place is handed over.
      return forMessages["window"]?.(query, face);
    },
    adevent: changeNotices,
    createspace: (query) => bus.emit("leftbar_createSpaceFormAdpterEvent", query as Readonly<Record<string, string>>),
    toast({ message, type }) {
      if (!message) return logger.error("toast work error query message is necessary ");
      overlaysOf(app).messages.toast({ message, type: type === "success" || type === "error" ? type : "none" });
    },
  };

  /** What shows in the main window alone goes there as it is. */
  const isForMainWindow = (target: string, face: AdvertFace): boolean =>
    !place.isMainWindow && (target === "router" || target === "createspace" || (target === "toast" && face === "nimbra"));

  async function dispatch(url: string, face: AdvertFace, targets: typeof forMessages): Promise<void> {
    const { target: path, query } = parseCustomUrl(url.replace(/^[^:]*:\/\//, ""));
    const target = path.replace(/\/$/, "");
    // "adevent" changes the notices by itself; counting it here too would do so twice.
    const endsNotice = target !== "adevent" && isOn(query["withAdEvent"]);
    // Checked before anything runs, so a refused link has no partial effect. A name in neither
    // table passes and later does nothing.
    for (const wanted of endsNotice ? [target, "adevent"] : [target])
      if (Object.hasOwn(forNotices, wanted) && !Object.hasOwn(targets, wanted))
        throw new Error(`no message may ask for "${wanted}"`);
    // Leaves before the notices are changed and the click is reported here.
    if (isForMainWindow(target, face)) return Logic.sendMessageToMainWindow("MSG_WINDOW_HANDLE_URL_ADPTER", url, face);

    // `hasOwn` keeps inherited names such as "constructor" from being called, and `async` turns a
    // direct throw into a rejection that `fail` can catch.
    const run = async (): Promise<unknown> => (Object.hasOwn(targets, target) ? targets[target]?.(query, face) : undefined);
    const done = run().catch(fail);
    if (endsNotice) changeNotices(query, face); // at once: what opens may take its time
    const channel2 = target === "link" ? "url" : target === "window" ? "win" : target;
    const report = { itemname: "n_splash_click", corpid: Logic.getCorpInfo().corpid, itemid: query["task_id"] || "0" };
    // Not awaited, so a slow report does not hold up the link.
    void Api.oss({ ...report, channel1: face, channel2, extra1: url }, { biz: "new_report" });
    await done;
  }

  // Failures are logged but not shown here; those of the target itself have already gone through
  // `fail`.
  async function handle(url: unknown, face: AdvertFace): Promise<void> {
    logger.info("handle start url => ", url);
    if (typeof url !== "string" || url === "") return logger.warn("url is empty or not string type");
    if (!/^adurladpter:\/\//i.test(url)) return logger.warn("unknow renderSchema url: ", url);
    await dispatch(url, face, forNotices).catch((error: unknown) => logger.error("renderSchemaEventCenter error => ", error));
  }

  return {
    renderUrlSchemaAdpter: { handle },
    schemaAdpterUtils: { toJson, parseCustomUrl, handleLink, handleInnerLink, handleOpenDefaultBrowser },
  };
}

/** Others of the drive's links name a page of ours. */
const hasOwnWindow = (win: string): boolean => ["lettrio", "lettrioTmlStore", "recycle"].includes(win);
