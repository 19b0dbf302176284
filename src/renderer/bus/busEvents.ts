import type { DirectoryRow } from "@/common/contract/directoryRow";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";

type None = () => void;
type NoticeDetail = Readonly<Record<string, unknown>>;

/** What the components of a page tell one another, by name. The name begins with the area that listens. */
export type BusEvents = {
  /** The pointer has left the context menu of that id. */
  mouseleave: (menuId: string) => void;

  // ---- left bar
  leftbar_updateNoticeSpaceChange: (change: {
    readonly action: "add" | "delete" | "rename" | "setTop" | "unSetTop";
    readonly roomId: string;
    readonly info: NoticeDetail;
  }) => void;
  leftbar_updateNoticeAuthChange: (change: { readonly roomId: string; readonly info: NoticeDetail }) => void;
  leftbar_syncAddressBook: None;
  leftbar_showDownloadHalyx: None;
  /** The company has changed what its members may use. */
  leftbar_authFlagChange: (detail: NoticeDetail) => void;
  leftbar_getCorpSetting: None;
  leftbar_clickSpaceFormAdpterEvent: (entry: "recentSpace" | "personalSpace") => void;
  leftbar_createSpaceFormAdpterEvent: (query: Readonly<Record<string, string>>) => void;

  // ---- page of a space
  /** The entry that is open was clicked. */
  leftbar_clickRouterLink: (spaceId: string) => void;
  /** The keyboard goes on from the left bar to the files. */
  leftbar_focusFirstItemWhenLeftKeyClick: None;
  /** Something of the folder on view is new; the file, when one is named, is brought into view. */
  file_reloadFilelist: (fileId?: string) => void;
  file_selectAndScolltoFilePos: (fileId: string) => void;
  file_fileOperationClick: (key: string, files: readonly UIFileItem[]) => void;
  file_saveAsOperation: (files: readonly UIFileItem[]) => void;
  /** The members of the space on view are wanted. */
  file_showSpaceAuthDialog: None;
  fileOperation_showFileAuthDialog: (files: readonly UIFileItem[]) => void;
  fileOperation_createShareLink: (fileId: string) => void;
  /** A file is being opened: its icon shows it. */
  openAnimal: (file: UIFileItem) => void;

  /** The announcement of a space is another one. */
  file_updateAnnouncement: (change: unknown) => void;
  /** The page shows the folder of its route; `rand` is that of the route. */
  file_entered: (rand: string) => void;

  // ---- address book: the tree tells what was chosen, card and forms tell what they have changed, by ids alone
  /** The card shows this entry. */
  contact_updateCurTreeNodeInfo: (row: DirectoryRow, companyName: string, corpId: string) => void;
  /** Whoever has a form open says within the same turn whether it was changed (`contact_getEditIsChanged`). */
  contact_isChange: None;
  /** The form is left for the details of before. */
  contact_gobackContactInfo: None;
  /** The form is left for a fresh panel that adds members; nobody is asked about changes. */
  contact_gobackAddMember: None;
  contact_addGroup: (departmentId: string, parentId: string) => void;
  contact_editGroup: (departmentId: string) => void;
  contact_deleteGroup: (departmentId: string) => void;
  /** `partyIds`: where the member is now; the first one is shown. */
  contact_addUser: (userId: string, partyIds: readonly string[], mode: "save" | "saveAndThenAdd") => void;
  contact_editUser: (userId: string, partyIds: readonly string[]) => void;
  /** From all departments. */
  contact_deleteUser: (userId: string) => void;

  // ---- window
  jumpToFilePos: (place: FolderTarget) => void;
  jumpToSpaceByAnnouncement: (space: FolderTarget) => void;
  /** A new version is offered ahead of its general release. */
  showAdvanceUpdate: None;
};
