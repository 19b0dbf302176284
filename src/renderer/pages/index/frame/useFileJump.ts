import { useRouter } from "vue-router";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

/** A row of any list, a step of a path, or only a space. */
type JumpTarget = Partial<UIFileItem> & {
  readonly topId: string;
  readonly folderid?: string;
  /** It is itself the folder to open. */
  readonly searchFolder?: boolean;
};

const logger = new Logger("useFileJump");

function folderToOpen({ id = "", folderid, parentId, searchFolder }: JumpTarget): string {
  if (/._d./.test(id)) return id;
  return folderid || (searchFolder ? id : parentId) || "";
}

/** Leads the member to a file, folder or space that another window, Halyx or a search has named. */
export function useFileJump(fetchSpaceListByLocal: () => Promise<void>) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const router = useRouter();
  const bus = useBus();
  const { alert } = useMessages();
  const { translate } = useI18n();

  const tellFailure = useFailureNote();
  const failWith =
    (message: string) =>
    (error: unknown): void => {
      logger.error("what another window wants can't be done", error);
      tellFailure(error, message);
    };

  const focusAnd = (act: () => void) => (): void => {
    void Logic.focusMainWindow();
    act();
  };
  /** What is to happen there, by the names that other windows send. */
  function wishOf(action: string | undefined, target: JumpTarget): () => void {
    const file = target as UIFileItem;
    const open = (): void => bus.emit("file_fileOperationClick", "openWithProgram", [file]);
    switch (action) {
      case "previewOpenAction":
        return open;
      case "previewDownloadAndOpenAction":
        return focusAnd(open);
      case "previewSaveAsAction":
        return focusAnd(() => bus.emit("file_saveAsOperation", [file]));
      case "openSpaceAuthDialog":
        return focusAnd(() => bus.emit("file_showSpaceAuthDialog"));
      case "previewOpenActionByDefault":
        return () => void Logic.open(file).catch(failWith(translate("无法打开“{x}”", { x: file.name })));
      default:
        return focusAnd(() => {});
    }
  }

  /** Nobody hears a wish before the page shows the place; and one for a place that was left again would come as a surprise. */
  let waiting: { readonly rand: string; readonly wish: () => void } | undefined;
  bus.on("file_entered", (rand) => {
    if (waiting?.rand !== rand) return;
    const { wish } = waiting;
    waiting = undefined;
    wish();
  });

  let latest = "";
  async function jumpToFilePos(target: JumpTarget, action?: string, source?: string): Promise<void> {
    const { topId, id } = target;
    logger.info("jumpToFilePos", { topId, id }, action, source);
    waiting = undefined;
    const rand = `${Date.now()}${Math.random().toString().slice(1)}`;
    latest = rand;
    await fetchSpaceListByLocal();
    const validity = await Api.checkRoomIdIsValid(topId);
    if (latest !== rand) return; // the server may answer for a later place first
    if (validity && !validity.isValid) {
      if (validity.showMessage) void alert({ title: "打开空间失败", message: validity.message });
      return;
    }
    const folderid = folderToOpen(target);
    waiting = { rand, wish: wishOf(action, target) };
    const query = {
      rand,
      ...(folderid && folderid !== topId && { folderid }),
      ...(id && id !== folderid && id !== topId && { fileId: id }),
      ...(source === "fromHalyx" && { from: source }),
    };
    await router.push({ name: "all", params: { corpid: "1", id: topId }, query });
  }
  const jump = (...args: Parameters<typeof jumpToFilePos>): void =>
    void jumpToFilePos(...args).catch(failWith("操作失败，请稍候重试"));

  return {
    jumpToFilePos: jump,
    jumpToSpaceFromFileAuthDialog: (target: JumpTarget, action?: string): void => {
      const { spaceList, curSpaceId } = store.state.folder;
      if (!spaceList.some(({ id }) => id === target.topId)) {
        const { name = "" } = store.state.account.corpItem.corpInfo ?? {};
        void alert({ message: translate("请确认该空间位于企业【{x}】内", { x: name }) });
      } else if (target.topId === curSpaceId) focusAnd(() => bus.emit("file_showSpaceAuthDialog"))();
      else jump(target, action);
    },
  };
}
