/*
 * Sample material for what surrounds an online document: render functions for two parts, an opener
 * for the old permissions dialog and a canned answer keyed by service method. The parts get their
 * data through props, while the dialog opens through the overlays handed to its function.
 */
import { h, type Component } from "vue";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import ConversationList from "@/renderer/pages/document/ConversationList.vue";
import DocumentMask from "@/renderer/pages/document/DocumentMask.vue";
import AuthManageDialog from "@/renderer/pages/document/oldPermissions/AuthManageDialog.vue";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/**
 * The index supplies the id and picks the unread count, so ids run from "0" to "2" and a fourth
 * name would get a count of 0.
 */
const conversationList = ["周雨桐", longName, "Anna Müller"].map((conversationName, at) => ({
  conversationId: String(at),
  conversationName,
  unreadCount: [3, 12, 0][at] ?? 0,
}));
/**
 * Returns a function so that a fresh vnode is made per render; the relative position makes main
 * the containing block for absolutely positioned children.
 */
const around = (part: Component, props: object) => () => h("main", { style: "position: relative; height: 100%" }, h(part, props));

/** What stands around an online document. */
export const documentParts = {
  "document-mask": around(DocumentMask, { kind: "word" }),
  "document-chats": around(ConversationList, {
    conversationList,
    createFromConvId: "9",
    createFromConvName: "手持终端核心组",
    showForward: true,
  }),
};

export const documentDialogs = {
  "permissions-old-document": ({ openDialog }: PageOverlays) =>
    openDialog(AuthManageDialog, { docId: "12_hx", name: "2019 年会节目单", tellPage() {} }),
};

export const documentAnswers = {
  "DocManager.docInfo": () => ({
    setting: {
      doc_auth: 3,
      vid_list: [
        { id: "2", auth: 1 },
        { id: "7", auth: 2 },
      ],
      party_list: [{ id: "11", auth: 2 }],
    },
  }),
};
