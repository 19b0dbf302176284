/*
 * Makes the spaces and the dialogs about them for the gallery. `spaceOf` builds the records in
 * `sampleSpaces`, `answerSpace` looks one up by id, and the entries in `spaceDialogs` open a
 * dialog for such an id. The ids passed to `members` therefore have to match those in
 * `sampleSpaces`.
 */
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { spaceMembers } from "@/renderer/pages/gallery/fileAuth";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import DoneGuideDialog from "@/renderer/guides/DoneGuideDialog.vue";
import ShortcutDialog from "@/renderer/guides/ShortcutDialog.vue";
import LeftBarContactUsDialog from "@/renderer/support/LeftBarContactUsDialog.vue";
import CreateSpaceDialog from "@/renderer/spaces/CreateSpaceDialog.vue";
import SpaceMemberManageDialog from "@/renderer/spaces/SpaceMemberManageDialog.vue";

/**
 * The defaults for each space. Their type also limits what `spaceOf` accepts as a change, so a
 * misspelt key doesn't compile.
 */
const setting = {
  enable_watermark: true,
  enable_watermark_admin: false,
  add_member_only_admin: false,
  enable_share_url: true,
  share_url_no_approve: false,
  share_url_no_approve_default_auth: 1,
};

function spaceOf(space_id: string, name: string, operatorAuth: number, change: Partial<typeof setting> = {}): SpaceInfo {
  // Merged into a new object, so the change for one space doesn't reach the others: "long" has
  // `enable_share_url` false while "s4" keeps true.
  const secure_setting = { ...setting, ...change };
  const allow_operations = [OperationCodes.kOperation_SpaceAddMember];
  return {
    space_id,
    name,
    type: 1,
    mtime: 0,
    create_corp_id: "1",
    icon_url: "",
    sticky_time: 0,
    shield: false,
    pos: 1,
    top_pos: 0,
    operatorAuth,
    viewType: "list",
    sortType: "",
    shareUrl: "https://drive/cgi-bin/disk/s?k=1",
    auth_list: { info: spaceMembers, quit_vid: [], version: 1, secure_setting },
    role_info: { role: { type: 1, auth: operatorAuth }, allow_operations },
  };
}
export const sampleSpaces: readonly SpaceInfo[] = [
  spaceOf("s4", "产品研发资料库", 3),
  spaceOf("open", "产品研发资料库", 3, { share_url_no_approve: true }),
  spaceOf("long", longName, 1, { enable_watermark_admin: true, add_member_only_admin: true, enable_share_url: false }),
  spaceOf("failed", "产品研发资料库", 3),
];
export function answerSpace(id: string): SpaceInfo | undefined {
  // Checked before the lookup, because "failed" is also in the list and would otherwise be found.
  // What is thrown is the bare number -1, so a handler finds no `message` on it.
  if (id === "failed") throw -1;
  return sampleSpaces.find(({ space_id }) => space_id === id);
}

/** As soon as it is on view. */
const click = (selector: string): void =>
  void setTimeout(() => document.querySelector<HTMLElement>(`[role="dialog"] ${selector}`)?.click(), 100);

/**
 * The dialog has to be opened first: the click comes 100 ms later and looks for the button inside
 * an element with the dialog role. If none is there by then, nothing is clicked and no error is
 * raised.
 */
function createSpace({ openDialog }: PageOverlays, isFilled: boolean): void {
  openDialog(CreateSpaceDialog, { comfirmHandler: async () => {} });
  click(isFilled ? ".nb_linkButton" : ".nb_btn_Blue");
}
/**
 * Takes the space first and the page later, so the table can hold ready-made openers. Without a
 * second argument `readyShowSecondPage` is undefined.
 */
const members =
  (spaceId: string, readyShowSecondPage?: "settingPage") =>
  ({ openDialog }: PageOverlays) =>
    openDialog(SpaceMemberManageDialog, { spaceId, readyShowSecondPage });

export const spaceDialogs = {
  "space-new": (page: PageOverlays) => createSpace(page, true),
  "space-new-refused": (page: PageOverlays) => createSpace(page, false),
  "space-members": members("s4"),
  "space-members-long": members("long"),
  "space-members-failed": members("failed"),
  "space-settings": members("open", "settingPage"),
  "space-settings-reader": members("long", "settingPage"),
  "guide-shortcut": ({ openDialog }: PageOverlays) => openDialog(ShortcutDialog, {}),
  "guide-done": ({ openDialog }: PageOverlays) => openDialog(DoneGuideDialog, {}),
  "guide-support": ({ openDialog }: PageOverlays) => openDialog(LeftBarContactUsDialog, { visible: true }),
};
