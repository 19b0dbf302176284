import { defineAsyncComponent, onScopeDispose } from "vue";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import type { Opened, PropsOf } from "@/renderer/components/overlay/stage";
import type Selector from "@/renderer/members/ContactSelector.vue";
import type { ChosenContact } from "@/renderer/members/directoryRows";

const ContactSelector: typeof Selector = defineAsyncComponent(() => import("@/renderer/members/ContactSelector.vue"));

type Question = Pick<PropsOf<typeof Selector>, "title" | "isDisableDepartment"> & {
  /** Members and departments who are ticked, and stay so. */
  readonly knownIds: readonly string[];
};

/** Stands in for Halyx's picker where the member doesn't follow Halyx. Nobody is picked when it is closed. */
export function useContactPicker() {
  const { openDialog } = useDialogs();
  let opened: Opened | undefined;
  onScopeDispose(() => opened?.close());

  return async function pickContacts({ knownIds, ...question }: Question): Promise<readonly ChosenContact[]> {
    let picked: readonly ChosenContact[] = [];
    opened?.close();
    opened = openDialog(ContactSelector, {
      ...question,
      checkedContactIds: knownIds,
      disabledContactIds: knownIds,
      comfirmHandler: (chosen) => void (picked = chosen),
    });
    await opened.closed;
    return picked;
  };
}
