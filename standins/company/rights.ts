import { OperationCodes as codes, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";

/** Gives a member, or everyone in a department and below it, a right in a space or on an entry. Others never sign in here. */
export type Grant = {
  readonly to: "member" | "department" | "other";
  readonly id: bigint;
  readonly right: number;
  /** Who gave it. */
  readonly by?: bigint;
  /** The circle through which somebody from another company was asked in. */
  readonly circle?: bigint;
  /** In which list the permission dialog shows it, when `to` does not tell. */
  readonly list?: string;
};

const byStrength: readonly number[] = [
  AuthType.kNoAuth,
  AuthType.kPreviewOnly,
  AuthType.kDownload,
  AuthType.kEdit,
  AuthType.kManage,
];

export const strongest = (rights: readonly number[]): number =>
  byStrength.findLast((right) => rights.includes(right)) ?? AuthType.kNoAuth;

export const isStronger = (right: number, other: number): boolean => byStrength.indexOf(right) > byStrength.indexOf(other);

// Each right adds to the one before.

const preview = [
  codes.kOperation_SpaceExit,
  codes.kOperation_SpaceTop,
  codes.kOperation_SpaceShield,
  codes.kOperation_SpaceObjInfo,
  codes.kOperation_SpaceFilePreview,
  codes.kOperation_SpaceObjOpen,
  codes.kOperation_SpaceObjPreview,
  codes.kOperation_SpaceObjReadOnly,
];
const download = [
  ...preview,
  codes.kOperation_SpaceObjCopy,
  codes.kOperation_SpaceFileDownload,
  codes.kOperation_SpaceFileSaveAs,
  codes.kOperation_SpaceObjHistory,
  codes.kOperation_SpaceObjForward,
];
const edit = [
  ...download,
  codes.kOperation_SpaceCreateObj,
  codes.kOperation_SpaceUploadObj,
  codes.kOperation_SpaceObjAnnouncement,
  codes.kOperation_SpaceObjMove,
  codes.kOperation_SpaceObjDelete,
  codes.kOperation_SpaceObjRestore,
  codes.kOperation_SpaceObjRename,
  codes.kOperation_SpaceObjShare,
  codes.kOperation_SpaceObjPaste,
  codes.kOperation_SpaceObjReadWrite,
  codes.kOperation_SpaceRename,
  codes.kOperation_SpaceModifyAuth,
  codes.kOperation_SpaceAddMember,
  codes.kOperation_SpaceDeleteMember,
];
const manage = [
  ...edit,
  codes.kOperation_SpaceAbdicateManager,
  codes.kOperation_SpaceDelete,
  codes.kOperation_SpaceModifyWatermark,
  codes.kOperation_SpaceModifySecureSetting,
  codes.kOperation_SpaceObjPerDelete,
];

const operations = new Map<number, readonly number[]>([
  [AuthType.kPreviewOnly, preview],
  [AuthType.kDownload, download],
  [AuthType.kEdit, edit],
  [AuthType.kManage, manage],
]);

/** What managers can keep for themselves in a space. */
export const memberOperations: readonly number[] = [
  codes.kOperation_SpaceModifyAuth,
  codes.kOperation_SpaceAddMember,
  codes.kOperation_SpaceDeleteMember,
];

/** Codes of what a member with that right may do in a space and with what lies in it. */
export const operationsOf = (right: number): readonly number[] => operations.get(right) ?? [];

const ownPreview = [codes.kOperation_ObjAuthInfo, codes.kOperation_ObjInfo, codes.kOperation_ObjPreview];
const ownEdit = [
  ...ownPreview,
  codes.kOperation_ObjAddMember,
  codes.kOperation_ObjAddReadOnlyMember,
  codes.kOperation_ObjModifyMemberAuthOnlyAddedByOper,
  codes.kOperation_ObjEdit,
  codes.kOperation_ObjShareUrl,
  codes.kOperation_ObjValidShareUrl,
];
const ownManage = [
  ...ownEdit,
  codes.kOperation_ObjModifyMemberAuth,
  codes.kOperation_ObjDeleteMember,
  codes.kOperation_ObjModifyInternalAuth,
  codes.kOperation_ObjModifyExternalAuth,
  codes.kOperation_ObjModifyWatermark,
  codes.kOperation_ObjModifyAddMemberOnlyManager,
  codes.kOperation_ObjModifyEnableReadOnlyAbility,
  codes.kOperation_ObjModifyInhert,
  codes.kOperation_ObjModifyInhertAuthList,
  codes.kOperation_ObjApprove,
];

/** The same for a single entry, with what may be done to its own member list. */
export function operationsOnEntry(right: number): readonly number[] {
  const own = right === AuthType.kManage ? ownManage : right === AuthType.kEdit ? ownEdit : ownPreview;
  return right === AuthType.kNoAuth ? [] : [...operationsOf(right), ...own];
}
