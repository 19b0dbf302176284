import { shallowRef } from "vue";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

type Shared = { readonly listName: string; readonly blackId: string; readonly listId: string } & (
  | { readonly type: 1; readonly listDesc: string }
  | {
      readonly type: 2;
      readonly taskId: string;
      readonly taskTitle: string;
      readonly assignor: string;
      /** In seconds; 0 for none. */
      readonly deadline: number;
    }
);

/** Lets the member send a task list, or a task, to a chat of Halyx. Without Halyx `canForward` is false. */
export function useForwardTasklist() {
  const { AppIPC, standAlone } = usePlatform();
  const tellFailure = useFailureNote();
  const canForward = shallowRef(false);
  void standAlone.checkIsStandalongLogin().then((isAlone) => (canForward.value = !isAlone));

  /** Halyx asks for the chat beside the button that was clicked. */
  function forwardTasklist(shared: Shared, { currentTarget: button }: MouseEvent): void {
    const { left, width, top, height } = (button as Element).getBoundingClientRect();
    const position = {
      positionX: Math.round(window.screenX + left + (shared.type === 1 ? width - 48 : 0)),
      positionY: Math.round(window.screenY + top + height / 2),
    };
    AppIPC.request("halyx/forwardTasklist", { ...shared, ...position }).catch(tellFailure);
  }
  return { canForward, forwardTasklist };
}
