/*
 * Holds three catalogues of pictures, each looked up by name: parts of a page, whole windows, and
 * what is laid over a page. The first two give Vue components, while the third gives functions
 * that get a page's `messages` and `openDialog` and use them to put something on view. Larger
 * families of samples come from their own modules and are spread in among the entries written
 * here. The startup errors are built from the values of `StartupError`, so a new value there gets
 * its picture without a change here.
 */
import { h, type Component } from "vue";
import { StartupError } from "@/common/contract/startupErrors";
import RowTip from "@/renderer/files/rowTip/RowTip.vue";
import FileOperationConflictDialog from "@/renderer/files/upload/FileOperationConflictDialog.vue";
import { sampleFiles } from "@/renderer/pages/gallery/widgets/sampleFiles";
import WindowFrame from "@/renderer/components/WindowFrame.vue";
import ContextMenu from "@/renderer/components/overlay/ContextMenu.vue";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import DocumentSample from "@/renderer/pages/gallery/DocumentSample.vue";
import DialogSample from "@/renderer/pages/gallery/DialogSample.vue";
import SamplePage from "@/renderer/pages/gallery/SamplePage.vue";
import NoticeSample from "@/renderer/pages/gallery/NoticeSample.vue";
import { contactDialogs, contactWindows } from "@/renderer/pages/gallery/contactSamples";
import { directoryDialogs } from "@/renderer/pages/gallery/directorySamples";
import { loginPages, newDevicePage } from "@/renderer/pages/gallery/loginSamples";
import { documentDialogs, documentParts } from "@/renderer/pages/gallery/documentWindow";
import { fileAuthDialogs } from "@/renderer/pages/gallery/fileAuth";
import { fileDialogs } from "@/renderer/pages/gallery/fileDialogs";
import { boardWindows } from "@/renderer/pages/gallery/boardSamples";
import { messageEditorWindows } from "@/renderer/pages/gallery/messageEditorSamples";
import { messageWindows } from "@/renderer/pages/gallery/messages";
import { previewWindow } from "@/renderer/pages/gallery/previewSample";
import { spaceDialogs } from "@/renderer/pages/gallery/spaceDialogs";
import { taskWindows } from "@/renderer/pages/gallery/taskSamples";
import { systemFiles, systemMessage, systemShell } from "@/renderer/pages/gallery/systemDialogs";
import Buttons from "@/renderer/pages/gallery/widgets/Buttons.vue";
import Choices from "@/renderer/pages/gallery/widgets/Choices.vue";
import DropMenus from "@/renderer/pages/gallery/widgets/DropMenus.vue";
import Fields from "@/renderer/pages/gallery/widgets/Fields.vue";
import FileLists from "@/renderer/pages/gallery/widgets/FileLists.vue";
import FileIcons from "@/renderer/pages/gallery/widgets/FileIcons.vue";
import Forms from "@/renderer/pages/gallery/widgets/Forms.vue";
import Icons from "@/renderer/pages/gallery/widgets/Icons.vue";
import Marks from "@/renderer/pages/gallery/widgets/Marks.vue";
import Members from "@/renderer/pages/gallery/widgets/Members.vue";
import OpenFields from "@/renderer/pages/gallery/widgets/OpenFields.vue";
import People from "@/renderer/pages/gallery/widgets/People.vue";
import PreviewPanels from "@/renderer/pages/gallery/widgets/PreviewPanels.vue";
import PreviewPicture from "@/renderer/pages/gallery/widgets/PreviewPicture.vue";
import Progress from "@/renderer/pages/gallery/widgets/Progress.vue";
import Rows from "@/renderer/pages/gallery/widgets/Rows.vue";
import States from "@/renderer/pages/gallery/widgets/States.vue";
import ToolTips from "@/renderer/pages/gallery/widgets/ToolTips.vue";
import { fileMenu, longName } from "@/renderer/pages/gallery/sampleTexts";
import Guide from "@/renderer/guides/Guide.vue";
import About from "@/renderer/pages/about/About.vue";
import ErrorTips from "@/renderer/pages/errorTips/ErrorTips.vue";
import Feedback from "@/renderer/pages/feedback/Feedback.vue";
import FeedbackForm from "@/renderer/pages/feedback/FeedbackForm.vue";
import Crashed from "@/renderer/pages/crashed/Crashed.vue";
import LoginUnOpenHalyx from "@/renderer/pages/login/LoginUnOpenHalyx.vue";
import MovingDialog from "@/renderer/pages/index/settings/MovingDialog.vue";
import SettingsDialog from "@/renderer/pages/index/settings/SettingsDialog.vue";
import FormWindow from "@/renderer/pages/form/FormWindow.vue";
import Helper from "@/renderer/pages/helper/Helper.vue";
import LevelDBView from "@/renderer/pages/leveldb/LevelDBView.vue";
import MemberManage from "@/renderer/pages/memberManage/MemberManage.vue";
import PopUpWindow from "@/renderer/pages/popup/PopUpWindow.vue";
import Unpack from "@/renderer/pages/unpack/Unpack.vue";
import UnpackBackup from "@/renderer/pages/unpack/UnpackBackup.vue";
import UnpackInvite from "@/renderer/pages/unpack/UnpackInvite.vue";
import AnnouncementStrip from "@/renderer/pages/index/announce/AnnouncementStrip.vue";
import WhiteBoardEditor from "@/renderer/pages/whiteBoard/WhiteBoardEditor.vue";
import Unreachable from "@/renderer/pages/index/space/Unreachable.vue";
import ProxySetting from "@/renderer/pages/proxy/ProxySetting.vue";
import SystemDialog from "@/renderer/pages/systemDialog/SystemDialog.vue";
import FileOperationCard from "@/renderer/transfers/FileOperationCard.vue";
import TransmissionAssistant from "@/renderer/transfers/TransmissionAssistant.vue";
import ForceUpdateDialog from "@/renderer/update/ForceUpdateDialog.vue";
import Update from "@/renderer/update/Update.vue";

/** What stands in a page: a picture each. `data-state="hover"` on an element shows it as if the pointer were there. */
export const widgets: Readonly<Record<string, Component>> = {
  buttons: Buttons,
  fields: Fields,
  forms: Forms,
  marks: Marks,
  rows: Rows,
  choices: Choices,
  progress: Progress,
  people: People,
  members: Members,
  icons: Icons,
  "file-icons": FileIcons,
  states: States,
  "drop-menus": DropMenus,
  "tool-tips": ToolTips,
};

/**
 * Wraps a bare text as a record with no attributes: `attribs` is empty and `numToAttrib` has no
 * entries for it to point to. Each call makes a new array, so no two records share one.
 */
const plainRecord = (text: string) => ({ text, attribs: "", numToAttrib: [] });

/** Whole windows: a picture each. */
export const windows: Readonly<Record<string, Component>> = {
  page: SamplePage,
  "fields-at-work": OpenFields,
  "fields-open": () => h(OpenFields, { isOpen: true }),
  "file-list": () => h(FileLists, { viewType: "list" }),
  "file-tiles": () => h(FileLists, { viewType: "grid" }),
  "file-search": () => h(FileLists, { searchKey: "合同" }),
  "operation-card": () => [h(SamplePage), h(FileOperationCard)],
  "notice-banner": () => h(NoticeSample, { kind: "banner" }),
  "notice-dialog": () => h(NoticeSample, { kind: "dialog" }),
  "notice-slides": () => h(NoticeSample, { kind: "sDialog" }),
  ...messageWindows,
  ...boardWindows,
  ...messageEditorWindows,
  // A sample that needs props is an arrow function, which Vue treats as a functional component.
  // The vnode has to be made inside it, on each render: one made here once and reused could not be
  // mounted in two places.
  guide: () => h(Guide, { isShowGuide: true }),
  login: LoginUnOpenHalyx,
  "login-by-code": loginPages,
  "new-device": newDevicePage,
  proxy: ProxySetting,
  crashed: Crashed,
  ...contactWindows,
  // The component is drawn without the window that would surround it, so this `main` gives it the
  // height and background. The 100% only takes effect where the parents have a definite height as
  // well.
  unreachable: () => h("main", { style: "height: 100%; background: var(--nb_surface)" }, [h(Unreachable)]),
  // For a component, `h` takes an object of slot functions as its third argument, and the key must
  // be the name of the slot that the frame renders. An array of children would go to the default
  // slot instead. The other samples inside a `WindowFrame` are put together in the same way.
  update: () => h(WindowFrame, { headerName: "更新版本" }, { windowFrame_content: () => h(Update, { forceUpdate: true }) }),
  about: About,
  leveldb: LevelDBView,
  form: FormWindow,
  "member-manage": MemberManage,
  "popup-window": PopUpWindow,
  helper: Helper,
  unpack: Unpack,
  "unpack-backup": () => h(WindowFrame, {}, { windowFrame_content: () => h(UnpackBackup) }),
  "unpack-invite": () => h(WindowFrame, {}, { windowFrame_content: () => h(UnpackInvite) }),
  feedback: Feedback,
  "feedback-form": () =>
    h(
      WindowFrame,
      { headerName: "意见反馈" },
      { windowFrame_content: () => h("main", { class: "nb_feedback" }, h(FeedbackForm)) },
    ),
  ...Object.fromEntries(Object.values(StartupError).map((type) => [`startup-error-${type}`, () => h(ErrorTips, { type })])),
  preview: previewWindow,
  "preview-picture": PreviewPicture,
  "preview-card": () => h(PreviewPanels, { kind: "card" }),
  "preview-failure": () => h(PreviewPanels, { kind: "failure" }),
  "preview-password": () => h(PreviewPanels, { kind: "password" }),
  ...taskWindows,
  ...documentParts,
  announcement: WhiteBoardEditor,
  "announcement-strip": () =>
    h(AnnouncementStrip, {
      announcement: { record: plainRecord(longName), summary: "-", vid: "1", time: 1 },
      // Resolves without storing anything, so a tick in the gallery leaves nothing behind. It
      // stays async because a caller may wait for it.
      saveTick: async () => {},
    }),
  document: DocumentSample,
  "document-read": () => h(DocumentSample, { isRead: true }),
  "document-empty": () => h(DocumentSample, { isEmpty: true }),
  "system-message": () => h(SystemDialog, { question: systemMessage, shell: systemShell }),
  "system-files": () => h(SystemDialog, { question: systemFiles, shell: systemShell }),
};

/** What lies above a page: one picture each. */
export const overlays: Readonly<Record<string, (page: PageOverlays) => unknown>> = {
  // The expression body hands the result of `confirm` back to whoever opened the sample. The table
  // types this result as `unknown`, so entries may return a promise, a dialog handle or nothing,
  // and callers can't count on any one of them.
  question: ({ messages }) => messages.confirm({ title: "提示", message: "确认停止下载？已下载的文件将不会被删除。" }),
  "question-dangerous": ({ messages }) =>
    messages.confirm({
      title: "删除文件",
      message: longName,
      desc: "彻底删除后，文件将不再存在，该操作不可恢复",
      confirmButtonText: "删除",
      isDangerous: true,
    }),
  // Needs only a title and a message; the dangerous question above also sets its description and
  // its button text.
  alert: ({ messages }) => messages.alert({ title: "操作提示", message: "暂不支持单次上传超过 2000 个文件" }),
  // The title is the 200-character name, so this shows how a dialog's heading copes with a text
  // that can't fit on one line.
  dialog: ({ openDialog }) => openDialog(DialogSample, { title: longName }),
  "context-menu": ({ openDialog }) =>
    openDialog(ContextMenu, { show: true, position: { top: 200, left: 420 }, content: fileMenu }),
  // The one entry with a block body: it makes four calls in a row and returns nothing, so a caller
  // gets no handle to the notes. The order of the calls is the order in which the notes are
  // raised. Each passes a `duration` of 0 instead of leaving it to the default.
  notes({ messages }) {
    messages.toast({ message: "复制成功", duration: 0 });
    messages.tips({ message: "已复制邀请链接", duration: 0 });
    messages.tips({ type: "error", message: "删除失败，请重试", duration: 0 });
    // The long name stands beside an `operateDesc` here, so the text and the action have to share
    // the width. The short tips above don't put that to the test.
    messages.tips({ message: longName, operateDesc: "在Nimbra中查看", duration: 0 });
  },
  "super-dialog": ({ messages }) => messages.superDialog(longName),
  "row-tip": ({ openDialog }) =>
    openDialog(RowTip, {
      title: "已复制分享链接",
      desc: "企业内人员收到链接可下载，企业外不可访问",
      operateDesc: "更改",
      referenceDomId: "sampleRow4",
    }),
  "taken-names": ({ openDialog }) => openDialog(FileOperationConflictDialog, { conflictFileList: sampleFiles.slice(0, 6) }),
  "taken-names-many": ({ openDialog }) => openDialog(FileOperationConflictDialog, { conflictFileList: sampleFiles }),
  // The dialog gets an empty props object, so what it shows comes from its own defaults and from
  // the services it reads, not from this entry. The same holds for the other entries that pass
  // `{}`.
  settings: ({ openDialog }) => openDialog(SettingsDialog, {}),
  moving: ({ openDialog }) => openDialog(MovingDialog, {}),
  "sync-record": ({ openDialog }) => openDialog(TransmissionAssistant, {}),
  "update-needed": ({ openDialog }) => openDialog(ForceUpdateDialog, {}),
  "update-offered": ({ openDialog }) => openDialog(ForceUpdateDialog, { isAdvanceUpdate: true, forceUpdate: false }),
  ...fileAuthDialogs,
  ...documentDialogs,
  ...spaceDialogs,
  ...fileDialogs,
  ...directoryDialogs,
  ...contactDialogs,
  // Stands after the spread sets, so it would win over a `loading` among them. For the entries
  // written above the spreads it is the other way round: a set that brings the same name replaces
  // them without a sound, so names must be unique across all these modules.
  loading: ({ messages }) => messages.loading(),
};
