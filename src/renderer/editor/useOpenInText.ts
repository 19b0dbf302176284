/*
 * Turns clicks on links, files and people in a text into calls to the platform. A file goes to
 * `openFile` first, which passes those of type "Nimbra" on to `showInDrive` and opens the others
 * as documents. `showInDrive` then chooses between the file's own address, the bus of this window
 * and a message to the main window.
 */
import { inject } from "vue";
import { withoutChoices } from "@/common/wire/documents";
import { useBus } from "@/renderer/bus/bus";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import { FileType } from "@/renderer/items/DriveConstants";
import { linkPlaceKey, smallDriveWindow, useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

const documentTypes: Readonly<Record<string, number>> = {
  form: FileType.kEntryCollectTableV2,
  xls: FileType.kEntryLinkExcelV2,
};

/** Follows what stands in a text: links, files and people. */
export function useOpenInText() {
  const { Api, Logic } = usePlatform();
  const { schemaAdpterUtils } = useSchemaAdpter();
  const { isMainWindow } = inject(linkPlaceKey, smallDriveWindow);
  const bus = useBus();
  const tellFailure = useFailureNote();

  async function showInDrive({ fileId: id, spaceId: topId, folderId: folderid, fileUrl }: FileFieldInfo): Promise<void> {
    // In doubt the drive itself says what is wrong.
    const isValid = topId !== "" && (await Api.checkRoomIdIsValid(topId).catch(() => undefined))?.isValid !== false;
    const place = { topId, id, folderid };
    // A check that fails gives undefined and counts as valid. An empty space id or an explicit
    // `isValid: false` leads to the address; without an address the place is tried all the same.
    if (!isValid && fileUrl) await schemaAdpterUtils.handleLink(fileUrl);
    else if (isMainWindow) bus.emit("jumpToSpaceByAnnouncement", place);
    else await Logic.sendMessageToMainWindow("jumpToFilePosByOtherWindow", place);
  }

  async function openFile(info: FileFieldInfo): Promise<void> {
    const { fileId: id, fileName: name, fileExt, fileUrl: url } = info;
    if (info.fileType === "Nimbra") return showInDrive(info);
    // Extensions outside the table, such as `docx`, get the Word type.
    const type = documentTypes[fileExt] ?? FileType.kEntryLinkWordV2;
    await Logic.openlettrio({ id, type, name, url: withoutChoices(url) }, { from: "announce" });
  }

  return {
    openLink: schemaAdpterUtils.handleLink,
    openFile: (info: FileFieldInfo): void => void openFile(info).catch(tellFailure),
    /** The member's card, beside the name. */
    openProfile(vid: string, element: Element): void {
      const { left, top } = element.getBoundingClientRect();
      // From viewport to screen coordinates: `screenX` 100 and `left` 20.4 give 131.
      const [positionX, positionY] = [Math.ceil(screenX + left + 10), Math.ceil(screenY + top + 10)];
      void Api.viewProfile(vid, { positionX, positionY });
    },
  };
}
