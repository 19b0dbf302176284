/*
 * Ties the page of a folder to requests from outside it. A click on the open space in the left bar
 * leads back to its top folder, and once a folder asked for with a "rand" in the route is loaded,
 * the bus hears of it. A folder that no path leads to any more is reported in a dialog, after
 * which the window returns to the top of the space.
 */
import { watch } from "vue";
import { useRoute } from "vue-router";
import { DriveResult } from "@/common/wire/results";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useHistory } from "@/renderer/pages/index/history/GlobalHistory";

/** What the left bar and the frame of the window ask of the page that shows a folder. */
export function usePageRequests({ directory, breadCrumbResult, loading, failure, viewDirectory }: FolderView): void {
  const route = useRoute();
  const bus = useBus();
  const history = useHistory();
  const { alert } = useMessages();

  const goToTop = (): void => {
    const { id, topId } = directory.value;
    if (id !== topId) void viewDirectory({ topId }, { isPushNewState: true, isFromBreadcrumb: true });
  };
  bus.on("leftbar_clickRouterLink", (spaceId) => spaceId === directory.value.topId && goToTop());

  watch(
    [directory, () => route.query["rand"], loading],
    ([{ id }, rand, isLoading]) => {
      // The folder on view must be the one in the route, or the old folder would be announced as
      // entered. Without "folderid" the route means the space itself, by its "id".
      if (rand && !isLoading && id === (route.query["folderid"] ?? route.params["id"])) bus.emit("file_entered", String(rand));
    },
    { flush: "post" },
  );

  /** No way leads to it any more, though the server could be asked. */
  const isGone = (): boolean => {
    const { id, topId } = directory.value;
    // Any other failure says nothing about the path, so it must not pass for a folder that has
    // been moved.
    const isAnswered = failure.value === 0 || failure.value === DriveResult.noSuchFile;
    return id !== topId && !loading.value && isAnswered && breadCrumbResult.value.length === 0;
  };
  let toldId = "";
  watch(isGone, async (isTrue) => {
    const { value: gone } = directory;
    // While the dialog is open the condition may lapse and come back. The same folder then gets no
    // second dialog.
    if (!isTrue || gone.id === toldId) return;
    toldId = gone.id;
    await alert({
      title: "提示",
      message: "原文件夹已被移除，无法访问之前的路径，点击确认将回到空间首页",
      size: "big",
      confirmButtonText: "确认",
    });
    toldId = "";
    history.forgetFolder(gone);
    // The member may have gone elsewhere while the dialog was open, and is then left there.
    if (directory.value.id === gone.id) await viewDirectory({ topId: gone.topId });
  });
}
