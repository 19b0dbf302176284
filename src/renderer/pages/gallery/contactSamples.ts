/*
 * Supplies the address book, the contact form and two dialogs with sample members. The pages are
 * shown as they are; their data comes from contactAnswers, which stands in for the local service
 * by the name of the function. Departments use the same ids as the sample directory, so a member
 * and the tree beside them agree.
 */
import { h, type Component } from "vue";
import ContactAddByTalkora from "@/renderer/pages/contact/ContactAddByTalkora.vue";
import ContactCreate from "@/renderer/pages/contact/ContactCreate.vue";
import ContactEdit from "@/renderer/pages/contact/ContactEdit.vue";
import ContactPage from "@/renderer/pages/contact/ContactPage.vue";
import type { MemberRecord } from "@/renderer/members/memberRecord";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import type { PropsOf } from "@/renderer/components/overlay/stage";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/**
 * Ids 10 and 13 have the same names in the directory's samples; change them together.
 */
const partyList = [
  { id: "10", departmentId: "10", name: "终端产品部" },
  { id: "13", departmentId: "13", name: "测试组" },
];
/**
 * The complete record; the others are made from it by replacing fields.
 */
const simon: MemberRecord = {
  uin: "103",
  name: "陈思远",
  english_name: "Simon Chen",
  job: "高级产品经理",
  mobile: "13800138000",
  internation_code: "86",
  phone: "0571-8800-4127",
  emailaddr: "simon.chen@chengyu.example",
  position: "P7",
  secretary: "梁丽华",
  address: "杭州市滨江区江陵路 88 号 3 幢 12 层",
  acctid: "chensiyuan",
  partyList,
};
/**
 * Answered for vid "105", to see how a very long name, job and address fit; the English name is
 * empty.
 */
const longOne: MemberRecord = { ...simon, uin: "105", name: longName, english_name: "", address: longName, job: longName };

/** Of a member, as the local service answers with them. */
export const contactAnswers: Readonly<Record<string, (...args: readonly unknown[]) => unknown>> = {
  "PartyManager.getUserDetail": (vid) => (vid === "105" ? longOne : simon),
  "PartyManager.getPartyListByUin": () => partyList,
  "PartyManager.updateUserInfo": () => [],
  "PartyManager.updateUserInfoAsAdminMember": () => [],
};

/**
 * Gives a functional component, so the page is created anew wherever the sample is shown.
 */
const addressBook = (props: PropsOf<typeof ContactPage>) => () => h(ContactPage, props);

/** As it is after a press on the button at the end. */
const form = (curTreeNode?: MemberRecord) => () =>
  h("div", { class: "nb_contact", style: "display: block; padding: 28px 40px" }, [
    h(ContactEdit, {
      curTreeNode,
      style: "width: 480px",
      // The press comes once the form is in the page, since its button doesn't exist before. It
      // runs the form's own handler, so the sample shows what that leaves behind.
      onVnodeMounted: ({ el }) => (el as HTMLElement).querySelector<HTMLElement>("footer > :last-child")?.click(),
    }),
  ]);

/**
 * The member in "contacts-long" is the one that the answers give the long record, in department
 * 14, which has the long name too. In "contact-form-faults" several fields are replaced at once,
 * such as a mobile number of ten digits instead of eleven and no department at all.
 */
export const contactWindows: Readonly<Record<string, Component>> = {
  contacts: addressBook({}),
  "contacts-member": addressBook({ option: { userId: "103", partyid: "10" } }),
  "contacts-long": addressBook({ option: { userId: "105", partyid: "14" }, admin: true, isDiskcorp: true }),
  "contacts-admin": addressBook({ admin: true, isDiskcorp: true }),
  "contacts-invite": addressBook({ isDiskcorp: true }),
  "contact-form-new": form(),
  "contact-form-faults": form({
    ...simon,
    name: "50%",
    english_name: "a/b",
    mobile: "1380013800",
    phone: "a",
    emailaddr: "a",
    partyList: [],
  }),
};

/**
 * The handler resolves without doing anything, so confirming changes no data.
 */
export const contactDialogs = {
  "department-name": ({ openDialog }: PageOverlays) =>
    openDialog(ContactCreate, { title: "修改部门名称", desc: "部门名称", name: "终端产品部", confirmHandler: async () => {} }),
  // The picture of the code is a local file, so nothing has to be fetched for it.
  invitation: ({ openDialog }: PageOverlays) =>
    openDialog(ContactAddByTalkora, { scanCodeUrl: "/nimbra.svg", inviteUrl: "https://drive.example/invitation" }),
};
