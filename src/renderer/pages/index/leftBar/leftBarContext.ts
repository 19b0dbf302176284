import { inject, type InjectionKey } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { SpaceForm } from "@/renderer/pages/index/leftBar/useSpaceChanges";
import type { ContactTarget } from "@/renderer/pages/contact/ContactIndex.vue";
import type { useSpaceMemberDialog } from "@/renderer/pages/index/leftBar/useSpaceMemberDialog";

/** What the left bar does for the menus and dialogs of spaces. */
export type LeftBarContext = {
  /** `members`: the JSON text of one each. Fails with the server's `code`. */
  readonly createSpace: (members: readonly string[], form: SpaceForm, updateLeftbar?: boolean) => Promise<SpaceForm>;
  /** The member has left the space, or it is disbanded. */
  readonly exitSpace: (space: Pick<SpaceItem, "id">) => Promise<void>;
  readonly disbandSpace: (space: Pick<SpaceItem, "id">) => Promise<void>;
  /** Opens the dialog for the members of a space, unless one is open. */
  readonly showSpaceMembers: ReturnType<typeof useSpaceMemberDialog>["showSpaceMembers"];
  /** Opens the address book, at one of its members if need be. */
  readonly toggleContact: (target?: ContactTarget) => Promise<void>;
  readonly openSettings: () => Promise<void>;
  readonly refeshContactData: () => void;
};

export const leftBarKey: InjectionKey<LeftBarContext> = Symbol("leftBar");

export function useLeftBar(): LeftBarContext {
  const context = inject(leftBarKey);
  if (!context) throw new Error("only the main window has a left bar");
  return context;
}
