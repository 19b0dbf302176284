import { missions, operations } from "@/renderer/pages/gallery/transferSamples";
import { contactAnswers } from "@/renderer/pages/gallery/contactSamples";
import { directoryAnswers } from "@/renderer/pages/gallery/directorySamples";
import { loginAnswers } from "@/renderer/pages/gallery/loginSamples";
import { feedbackAnswers } from "@/renderer/pages/gallery/feedbackSamples";
import { documentAnswers } from "@/renderer/pages/gallery/documentWindow";
import { fileDialogAnswers } from "@/renderer/pages/gallery/fileDialogs";
import { messageEditorAnswers } from "@/renderer/pages/gallery/messageEditorSamples";
import { messageAnswers } from "@/renderer/pages/gallery/messages";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import { previewAnswers } from "@/renderer/pages/gallery/previewSample";
import { answerSpace } from "@/renderer/pages/gallery/spaceDialogs";
import { answerFileAuthSetting } from "@/renderer/pages/gallery/fileAuth";

/** What the local service answers to the dialogs of the gallery, by the name of the function. */
export const answers: Readonly<Record<string, (...args: readonly unknown[]) => unknown>> = {
  ...fileDialogAnswers,
  ...documentAnswers,
  ...loginAnswers,
  ...directoryAnswers,
  ...contactAnswers,
  ...messageAnswers,
  ...messageEditorAnswers,
  ...previewAnswers,
  ...feedbackAnswers,
  "FileOperationManager.getTasks": () => operations,
  "MissionManager.getMissions": () => missions,
  "WhiteBoardManager.getwhiteboard": () => ({ content: JSON.stringify({ text: longName }), vid: "1", time: 1 }),
  "WhiteBoardManager.uploadimg": () => ({ url: "https://drive.test/picture" }),
  "autoUpdateManager.getAutoUpdateInfo": () => ({ updateInfo: { version: "3.1.0" } }),
  "autoUpdateManager.checkoutForUpdateByMain": () => ({ updateInfo: { advanceTargetVersion: "3.1.0", standardUpdate: true } }),
  "FileAuthManager.getFileAuthSetting": (of) => answerFileAuthSetting(of as { readonly id: string }),
  "RoomManager.getRoomAuthInfoByRoomId": (id) => answerSpace(String(id)),
  "loginAccount.getCorpInfo": () => ({ corpid: "1", corpId: "1", vid: "1", isPersonalCorp: false }),
};
