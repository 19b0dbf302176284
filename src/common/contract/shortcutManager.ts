/** The offer to put a shortcut to a face of the program on the desktop. Only Windows has such shortcuts. */
export type ShortcutManagerCalls = {
  "ShortcutManager.shouldNimbraShowDialog": () => Promise<boolean>;
  "ShortcutManager.shouldLettrioShowDialog": () => Promise<boolean>;
  "ShortcutManager.setNimbraDialogShown": () => Promise<void>;
  "ShortcutManager.setLettrioDialogShown": () => Promise<void>;
  "ShortcutManager.setLettrioWindowShown": () => Promise<void>;
  "ShortcutManager.createNimbraShortcut": () => Promise<void>;
  "ShortcutManager.createLettrioShortcut": () => Promise<void>;
};

export const shortcutManagerCallable: Readonly<Record<keyof ShortcutManagerCalls, true>> = {
  "ShortcutManager.shouldNimbraShowDialog": true,
  "ShortcutManager.shouldLettrioShowDialog": true,
  "ShortcutManager.setNimbraDialogShown": true,
  "ShortcutManager.setLettrioDialogShown": true,
  "ShortcutManager.setLettrioWindowShown": true,
  "ShortcutManager.createNimbraShortcut": true,
  "ShortcutManager.createLettrioShortcut": true,
};
