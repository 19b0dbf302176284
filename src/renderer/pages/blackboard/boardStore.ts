import { computed, shallowReactive } from "vue";
import type { BlackboardInfo, BlackboardPost, BoardTag, BotCommand, RichMessage } from "@/common/contract/boardRecords";
import type { BoardUserConfig } from "@/common/contract/boardServices";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule, Store } from "@/common/store/Store";
import type { TaskShowData } from "@/common/contract/taskRecords";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";

/** `isCache`: from the last time, with few of its fields. */
export type BoardEntry = { readonly info: BlackboardInfo & { readonly isCache?: true } };

export type DescriptionDialog = {
  readonly visible: boolean;
  readonly title?: string;
  readonly content: string;
  readonly blackboard_id?: string;
  readonly isReadonly?: boolean;
  /** What stands there by now: a colleague may have changed it. Nothing when the member has gone elsewhere. */
  readonly read?: () => Promise<string | undefined>;
  /** Who has written it, and when, as text. */
  readonly user?: string;
  readonly time?: string;
  /** Then `confirm` saves the text. It fails when the text was not saved. */
  readonly isTaskList?: boolean;
  readonly confirm?: (text: string) => Promise<void>;
};

export type InputDialog = {
  readonly visible: boolean;
  readonly title?: string;
  readonly placeholder?: string;
  readonly maxlength?: number;
  readonly confirmText?: string;
  readonly cancelText?: string;
  /** The dialog closes when this is done. After a failure what was typed stays there. */
  readonly handleConfirm?: (text: string) => void | Promise<void>;
};

type BoardSettingDialog = {
  readonly visible: boolean;
  readonly blackid: string;
  readonly blackName: string;
  readonly boardInfo?: BlackboardInfo;
};

type BoardState = {
  /** Of the signed-in member. */
  WHOAMI: string;
  blackboardList: readonly BoardEntry[];
  /** The last fetch of the whole list has succeeded. */
  getBlackboardListDone: boolean;
  /** The board on view while the list lacks it. */
  tempBlackboard: BoardEntry["info"] | undefined;
  /** The board that was on view until it could no longer be read, and why. */
  lostBoard: { readonly id: string; readonly reason: string } | undefined;
  boardDetail: BlackboardInfo | undefined;
  activeRightBar: "post-detail" | "board-detail" | "";
  rightBarShow: boolean;
  postDetail: BlackboardPost | undefined;
  /** The member has asked for the editor below the open post, which takes the keyboard. */
  isReplying: boolean;
  forcusFloor: number;
  /** What is being edited: in the list, in the open post, in a task's discussion. */
  edtingMsg: BlackboardPost | undefined;
  edtingMsgDetail: BlackboardPost | undefined;
  edtingMsgTaskDiscuss: BlackboardPost | undefined;
  backBtnVisible: boolean;
  /** The next board that is left keeps its unread marks. */
  disabledEraseUnread: boolean;
  /** The board to which the member is sending a post. */
  justCreatePost: string;
  /** In seconds: posts of one member that are no further apart stand as one. */
  mergePostTime: number;
  blackboardBotMap: Readonly<Record<string, readonly BotCommand[]>>;
  blackboardUserConfig: BoardUserConfig["configs"];
  LabSwitch: BoardUserConfig["lab"];
  userinfoMap: Readonly<Record<string, DirectoryEntry>>;
  recentContacts: readonly DirectoryEntry[];
  blackboardTagList: readonly BoardTag[];
  createTag: BoardTag | undefined;
  postInfo: BlackboardPost | undefined;
  replyAuth: { readonly showReplyInput: boolean; readonly replyTips: string };
  onLine: boolean;
  /** Renewed every minute: what "3 minutes ago" is counted from. */
  currentTime: number;
  blackboardWidth: number;
  leftBarWidth: number;
  boardDescDialog: DescriptionDialog;
  inputDialog: InputDialog;
  boardSettingVisible: BoardSettingDialog;
  unreadIdMap: Readonly<Record<string, boolean>>;
  /** How many posts are new, and how many concern the member. */
  unreadCounts: { readonly newPost: number; readonly mentionMe: number };
  selectedCCBoard: BlackboardInfo | undefined;
  /** By board: the addresses that its bots can tell more of. */
  blackboardParseUrlMap: Readonly<Record<string, ReadonlyArray<{ readonly webhookid: string; readonly url_shared: string }>>>;
  userDataPath: string;
  /** What the drive's windows have last copied or are dragging, and what the clipboard held a moment later. */
  fileInfos: readonly UIFileItem[];
  clipboard: string;
  /** What was last copied from a post of this window: the same HTML lies on the clipboard. */
  copyContent: { readonly html: string; readonly messages: readonly RichMessage[] } | undefined;
  /** What is being dragged from a post. */
  dragged: readonly RichMessage[];
  /** By list: its tasks as they were read last. */
  currentTasklistMap: Readonly<Record<string, readonly TaskShowData[]>>;
};

const defaults = (): BoardState => ({
  WHOAMI: "",
  blackboardList: [],
  getBlackboardListDone: false,
  tempBlackboard: undefined,
  lostBoard: undefined,
  boardDetail: undefined,
  activeRightBar: "",
  rightBarShow: false,
  postDetail: undefined,
  isReplying: false,
  forcusFloor: 0,
  edtingMsg: undefined,
  edtingMsgDetail: undefined,
  edtingMsgTaskDiscuss: undefined,
  backBtnVisible: false,
  disabledEraseUnread: false,
  justCreatePost: "",
  mergePostTime: 0,
  blackboardBotMap: {},
  blackboardUserConfig: [],
  LabSwitch: {},
  userinfoMap: {},
  recentContacts: [],
  blackboardTagList: [],
  createTag: undefined,
  postInfo: undefined,
  replyAuth: { showReplyInput: true, replyTips: "" },
  onLine: true,
  currentTime: Date.now(),
  blackboardWidth: 0,
  leftBarWidth: 0,
  boardDescDialog: { visible: false, content: "" },
  inputDialog: { visible: false },
  boardSettingVisible: { visible: false, blackid: "", blackName: "" },
  unreadIdMap: {},
  unreadCounts: { newPost: 0, mentionMe: 0 },
  selectedCCBoard: undefined,
  blackboardParseUrlMap: {},
  userDataPath: "",
  fileInfos: [],
  clipboard: "",
  copyContent: undefined,
  dragged: [],
  currentTasklistMap: {},
});
const { field } = fieldMutations(defaults);

const idOf = ({ info }: BoardEntry): string => info.blackboard_id;

/** The state of the board window. Others don't have it: see `useStore` for what windows share. */
const blackboard = defineModule({
  state: defaults,
  mutations: {
    setWHOAMI: field("WHOAMI"),
    /** The first entry of each board counts. */
    setBlackboardList(state, list: readonly BoardEntry[]) {
      const known = new Set<string>();
      state.blackboardList = list.filter((entry) => !known.has(idOf(entry)) && known.add(idOf(entry)));
    },
    setGetBlackboardListDone: field("getBlackboardListDone"),
    addBlackboardToList(state, entry: BoardEntry) {
      state.blackboardList = [...state.blackboardList.filter((known) => idOf(known) !== idOf(entry)), entry];
    },
    updateBlackboardInfo(state, entry: BoardEntry) {
      const id = idOf(entry);
      state.blackboardList = state.blackboardList.map((known) => (idOf(known) === id ? entry : known));
      if (state.tempBlackboard?.blackboard_id === id) state.tempBlackboard = entry.info;
      if (state.boardDetail?.blackboard_id === id) state.boardDetail = entry.info;
    },
    /** Deleted and archived boards have nothing to show any more; one that was left can still be looked at. */
    dropBlackboard(state, { id, delOrArchived }: { readonly id: string; readonly delOrArchived: boolean }) {
      state.blackboardList = state.blackboardList.filter((entry) => idOf(entry) !== id);
      if (!delOrArchived) return;
      if (state.tempBlackboard?.blackboard_id === id) state.tempBlackboard = undefined;
      if (state.boardDetail?.blackboard_id === id) state.boardDetail = undefined;
    },
    clearBlackboardInfo(state, id: string) {
      const without = <Value>(map: Readonly<Record<string, Value>>): Readonly<Record<string, Value>> =>
        Object.fromEntries(Object.entries(map).filter(([key]) => key !== id));
      state.blackboardBotMap = without(state.blackboardBotMap);
      state.blackboardParseUrlMap = without(state.blackboardParseUrlMap);
      state.unreadIdMap = without(state.unreadIdMap);
    },
    setTempBlackboard: field("tempBlackboard"),
    setLostBoard: field("lostBoard"),
    setBoardDetail: field("boardDetail"),
    setPostDetail: field("postDetail"),
    showBoardDetail(state, info: BlackboardInfo) {
      Object.assign(state, { activeRightBar: "board-detail", rightBarShow: true, boardDetail: info });
    },
    openPostDetail(state, post: BlackboardPost) {
      Object.assign(state, { activeRightBar: "post-detail", rightBarShow: true, postDetail: post });
      Object.assign(state, { edtingMsgDetail: undefined, edtingMsgTaskDiscuss: undefined, isReplying: false });
    },
    resetRightBar(state) {
      Object.assign(state, { activeRightBar: "", rightBarShow: false, postDetail: undefined, boardDetail: undefined });
    },
    setIsReplying: field("isReplying"),
    setForcusFloor: field("forcusFloor"),
    setEdtingMsg: field("edtingMsg"),
    setEdtingMsgDetail: field("edtingMsgDetail"),
    setEdtingMsgTaskDiscuss: field("edtingMsgTaskDiscuss"),
    setBackBtnVisible: field("backBtnVisible"),
    setDisabledEraseUnread: field("disabledEraseUnread"),
    setJustCreatePost: field("justCreatePost"),
    setMergePostTime: field("mergePostTime"),
    setBlackboardBotMap(state, { blackid, botList }: { readonly blackid: string; readonly botList: readonly BotCommand[] }) {
      state.blackboardBotMap = { ...state.blackboardBotMap, [blackid]: botList };
    },
    setBlackboardUserConfig: field("blackboardUserConfig"),
    setLabSwitch: field("LabSwitch"),
    addUserinfos(state, people: Readonly<Record<string, DirectoryEntry>>) {
      state.userinfoMap = { ...state.userinfoMap, ...people };
    },
    setRecentContacts: field("recentContacts"),
    setBlackboardTagList: field("blackboardTagList"),
    setCreateTag: field("createTag"),
    setPostInfo: field("postInfo"),
    setReplyAuth: field("replyAuth"),
    setOnLine: field("onLine"),
    setCurrentTime: field("currentTime"),
    setBlackboardWidth: field("blackboardWidth"),
    setLeftBarWidth: field("leftBarWidth"),
    setBoardDescDialog: field("boardDescDialog"),
    setInputDialog: field("inputDialog"),
    setBoardSettingVisible: field("boardSettingVisible"),
    setUnreadIdMap(state, { id, hasUnread }: { readonly id: string; readonly hasUnread: boolean }) {
      state.unreadIdMap = { ...state.unreadIdMap, [id]: hasUnread };
    },
    setUnreadCounts: field("unreadCounts"),
    setSelectedCCBoard: field("selectedCCBoard"),
    setBlackboardParseUrlMap: field("blackboardParseUrlMap"),
    setUserDataPath: field("userDataPath"),
    setFileInfosFromNimbra: field("fileInfos"),
    setClipboardFromNimbra: field("clipboard"),
    setCopyContent: field("copyContent"),
    setDragged: field("dragged"),
    setCurrentTasklistMap(state, { id, tasklist }: { readonly id: string; readonly tasklist: readonly TaskShowData[] }) {
      state.currentTasklistMap = { ...state.currentTasklistMap, [id]: tasklist };
    },
  },
});

const modules = { blackboard };
export type BoardStore = Store<typeof modules>;

export const createBoardStore = (): BoardStore => new Store(modules, { watched: shallowReactive, computed });
