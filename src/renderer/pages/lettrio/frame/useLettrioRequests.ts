/*
 * Binds events of the shell and one global key to actions of the window: going to a route,
 * creating a file there, warning about another account, opening an address, and closing. Creating
 * files and reading templates stay with the host, which passes both in.
 */
import { onScopeDispose } from "vue";
import { useRouter, type LocationQueryRaw } from "vue-router";
import { KeyBinder } from "@/renderer/components/KeyBinder";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { LettrioTplType } from "@/renderer/items/DriveConstants";
import { useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import type { CreateLettrioFile } from "@/renderer/pages/lettrio/parts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useNetworkNote } from "@/renderer/platform/useNetworkNote";

type Host = { readonly createLettrioFile: CreateLettrioFile; readonly fetchTemplates: () => void };

/** By the tab of the template store. */
const kinds: Readonly<Record<string, number>> = { doc: LettrioTplType.doc, xls: LettrioTplType.xls, form: LettrioTplType.form };

/** What the shell, other windows and the keyboard ask of the whole window. */
export function useLettrioRequests({ createLettrioFile, fetchTemplates }: Host): void {
  const { EventsCenter, Logic } = usePlatform();
  const router = useRouter();
  const messages = useMessages();
  const { renderUrlSchemaAdpter } = useSchemaAdpter();
  const logger = new Logger("renderer/pages/lettrio/useLettrioRequests");
  useNetworkNote();

  useShellEvent(EventsCenter.redirectRouter, async (_event, { name, query = {} }) => {
    logger.info("redirectRouter", name, query);
    // Awaited because the lines below read the query from the route on which the router has
    // landed, not from the event.
    await router.push({ name, query: query as LocationQueryRaw });
    if (name === "templateStore") fetchTemplates();
    const { focusTab = "doc", isCreate, spaceId, folderId } = router.currentRoute.value.query;
    // A file is created only on `home`, and only with a complete place; otherwise the request ends
    // as plain navigation.
    if (name !== "home" || !isCreate || !spaceId || !folderId) return;
    const place = { spaceId: String(spaceId), folderId: String(folderId) };
    // No `focusTab` gives "doc"; one that `kinds` doesn't know, such as "custom", gives a sheet.
    await createLettrioFile(kinds[String(focusTab)] ?? LettrioTplType.xls, place);
  });

  let isTold = false;
  useShellEvent(EventsCenter.jumpToLettrioHomepageFromOtherAccount, async () => {
    // While the alert is open further events are dropped, so alerts don't pile up.
    if (isTold) return;
    isTold = true;
    const message = "当前已打开非本账号的Lettrio，请关闭后再打开";
    await messages.alert({ title: "提示", message, desc: "", confirmButtonText: "确认" });
    isTold = false;
  });
  useShellEvent(EventsCenter.windowUrlAdpter, (_event, url, face) => void renderUrlSchemaAdpter.handle(url, face));

  const keys = new KeyBinder();
  onScopeDispose(() => keys.reset());
  keys.bindGlobal("mod+w", (event) => {
    // Keeps the browser's own handling of the key from running beside `closeWindow`.
    event.preventDefault();
    void Logic.closeWindow();
  });
}
