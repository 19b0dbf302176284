import { watch } from "vue";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useStore } from "@/renderer/platform/useStore";

/** Asks before a changed form of the address book is lost. Answers whether it may be. */
export function useMayLeaveForm() {
  const store = useStore();
  const bus = useBus();
  const { confirm, closeById } = useMessages();

  return async function mayLeaveForm(): Promise<boolean> {
    store.commit("contact_getEditIsChanged", { editIsChanged: false }); // where no form is open, nobody answers
    bus.emit("contact_isChange"); // the form does so by the store, at once
    if (!store.state.contact.editIsChanged) return true;
    const id = "contact_leaveForm";
    // It may have been on its way to the server, and is saved while the question stands.
    let isSaved = false;
    const stop = watch(
      () => store.state.contact.editIsChanged,
      () => {
        isSaved = true;
        closeById(id);
      },
    );
    const answer = await confirm({
      id,
      title: "取消保存",
      message: "成员的资料尚未保存，确定要离开当前页面吗？",
      size: "big",
      cancelButtonText: "留在此页",
      confirmButtonText: "离开此页",
    });
    stop();
    return isSaved || answer === "confirm";
  };
}
