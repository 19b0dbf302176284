/*
 * Lets the member pick paths and sends them to the transfer service, with the page's common
 * parameters added.
 */
import { useMessages } from "@/renderer/components/overlay/overlays";
import type { PageContext } from "@/renderer/files/pageContext";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/** The one road from this machine into the drive: buttons, drops and pastes take it. */
export function useUploads(page: PageContext) {
  const { Transmitter } = usePlatform();
  const messages = useMessages();
  const logger = new Logger("renderer/components/file/FileUpload");

  return {
    async handleShowOpenDialog(kind): Promise<readonly string[]> {
      try {
        return (await Transmitter.showOpenDialog(kind ?? "file")).map(({ path }) => path);
      } catch (error) {
        // Closing the dialog is no error: it gives an empty list, while real failures go on to the
        // caller.
        if ((error as { readonly __CANCEL__?: boolean }).__CANCEL__) return [];
        throw error;
      }
    },
    async handleFileUpload(paths, params): Promise<void> {
      try {
        // The params of the call come last and win over the page's own values. A failure ends in a
        // toast, so callers see no rejection.
        await Transmitter.uploadByPath(paths, { ...page.getCommonParams(), ...params });
      } catch (error) {
        logger.error("handleFileUpload err:", error);
        messages.toast({ type: "error", message: "操作失败，请稍候重试" });
      }
    },
  } satisfies Partial<PageContext>;
}
