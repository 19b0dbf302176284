import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import CreateSpaceDialog from "@/renderer/spaces/CreateSpaceDialog.vue";

/** As soon as it is on view. */
const click = (selector: string): void =>
  void setTimeout(() => document.querySelector<HTMLElement>(`[role="dialog"] ${selector}`)?.click(), 100);

function createSpace({ openDialog }: PageOverlays, isFilled: boolean): void {
  openDialog(CreateSpaceDialog, { comfirmHandler: async () => {} });
  click(isFilled ? ".nb_linkButton" : ".nb_btn_Blue");
}

export const spaceDialogs = {
  "space-new": (page: PageOverlays) => createSpace(page, true),
  "space-new-refused": (page: PageOverlays) => createSpace(page, false),
};
