import { Call } from "@/common/contract/call";

/** The offer to put a shortcut to a face of the program on the desktop. Only Windows has such shortcuts. */
export const ShortcutManager = {
  shouldNimbraShowDialog: new Call<() => Promise<boolean>>(),
  shouldLettrioShowDialog: new Call<() => Promise<boolean>>(),
  setNimbraDialogShown: new Call<() => Promise<void>>(),
  setLettrioDialogShown: new Call<() => Promise<void>>(),
  setLettrioWindowShown: new Call<() => Promise<void>>(),
  createNimbraShortcut: new Call<() => Promise<void>>(),
  createLettrioShortcut: new Call<() => Promise<void>>(),
};
