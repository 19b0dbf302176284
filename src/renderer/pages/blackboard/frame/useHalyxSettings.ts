import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/** What grows with the texts: titles stay above them. */
const usualPixels = { "--nb_text": 13, "--nb_text_title": 16 };

/** What the boards take from Halyx: how large its members like their texts, and with whom they have talked. */
export function useHalyxSettings(): void {
  const { Api, AppIPC } = usePlatform();
  const { store } = useBoardWindow();
  const logger = new Logger("renderer/pages/blackboard/useHalyxSettings");

  async function readFontSize(): Promise<void> {
    const { type = 0 } = await AppIPC.request<{ readonly type?: number }>("halyx/getHalyxFontConfig");
    for (const [size, pixels] of Object.entries(usualPixels))
      document.documentElement.style.setProperty(size, `${pixels + type}px`);
  }
  async function readContacts(): Promise<void> {
    const { persons = [] } = await Api.getRecentContacts();
    store.commit(
      "setRecentContacts",
      persons.map(({ vid, name, imageUrl }) => ({ userId: vid, name, iconurl: imageUrl })),
    );
  }
  for (const read of [readFontSize, readContacts]) read().catch((error: unknown) => logger.warn("Halyx doesn't tell", error)); // without it there are the usual ones
}
