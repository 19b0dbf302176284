import { computed, shallowRef, type InjectionKey } from "vue";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { createDraft, type Draft } from "@/renderer/pages/blackboard/components/messageEditor/createDraft";
import {
  keepDraft,
  readLocalStorage,
  writeLocalStorage,
  type KeptDraft,
} from "@/renderer/pages/blackboard/components/messageEditor/drafts";
import { EMPTY, type EditorValue } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import type { Place } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import type { SendStatus } from "@/renderer/pages/blackboard/boardEvents";
import type { EditorData } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useForPage } from "@/renderer/platform/useForPage";

type Host = Parameters<typeof createDraft>[0];
/** Where the drafts of a place are kept; nowhere where their host sends them by itself. */
type Shelf = {
  readonly read: () => Promise<KeptDraft | undefined>;
  readonly keep: () => void;
  readonly write: () => Promise<void>;
};

export type DraftPlace = ReturnType<typeof createDraftPlace>;

const logger = new Logger("renderer/pages/blackboard/useDrafts");
const nothing: EditorData = { data: EMPTY, imglist: [] };

/** Names a place, as far as messages go. */
export const keyOf = ({ blackid, post, edited }: Place): string =>
  [blackid, post?.postid, edited?.postid, edited?.replyid].join(" ");

/** All that the member writes in one place. It outlives the editors that show it. `text`: that of an older message to be changed. */
function createDraftPlace(host: Host, shelfOf: (describe: () => KeptDraft) => Shelf | undefined, text?: EditorData) {
  const shelf = shelfOf(describe);
  const begin = (data: EditorData, token?: string): Draft => createDraft(host, data, () => shelf?.keep(), token);
  /** In their order: the last one is being written, those before it are on their way. */
  const drafts = shallowRef<readonly Draft[]>([begin(text ?? nothing)]);
  const writing = computed(() => drafts.value.at(-1)!);
  const leaving = computed(() => drafts.value.slice(0, -1));
  let unchanged: EditorData | undefined = text && writing.value.data.value;

  function describe(): KeptDraft {
    const sending = leaving.value.map(({ data, token, syncToMain, wasAsked, pictures }) => ({
      ...data.value,
      token,
      syncToMain: syncToMain.value,
      isWaiting: !wasAsked && pictures.isSettled(),
    }));
    return { ...writing.value.data.value, ...(sending.length > 0 && { sending }) };
  }

  function drop(draft: Draft): void {
    draft.end();
    drafts.value = drafts.value.filter((one) => one !== draft);
    shelf?.keep();
  }

  /** Into the text that is being written, where the two go together. */
  function takeBack(draft: Draft): boolean {
    const isTaken = writing.value.takeIn(draft);
    if (isTaken) drop(draft);
    return isTaken;
  }

  /** What has never left stands again before what has been typed since. What doesn't go together with that stays beside it. */
  async function giveBack(): Promise<void> {
    await writing.value.editor?.composed();
    for (const draft of leaving.value.toReversed()) {
      if (draft.token || !takeBack(draft)) return;
    }
  }

  async function bringBack(): Promise<void> {
    const kept = await shelf?.read().catch((error: unknown) => logger.error("drafts can't be read", error));
    if (!kept) return;
    const { sending = [], ...data } = kept;
    if (text) {
      unchanged = undefined;
      drafts.value = [begin(data)];
      return;
    }
    const left: Draft[] = [];
    const begun: Draft[] = [];
    for (const { token, syncToMain = false, isWaiting, ...sent } of sending) {
      const draft = begin(sent, token);
      draft.syncToMain.value = syncToMain;
      (token || isWaiting ? left : begun).push(draft);
    }
    drafts.value = [...left, ...drafts.value];
    await writing.value.editor?.composed();
    // What may lack a picture, or was a command that may be carried out by now, is for the member to send.
    for (const draft of [...begun, begin(data)].toReversed())
      if (!writing.value.takeIn(draft)) drafts.value = [draft, ...drafts.value];
  }

  return {
    writing,
    leaving,
    lastSent: undefined as EditorValue | undefined,
    /** Else those that leave wait for the member. */
    isSending: shallowRef(false),
    /** The last change of the older message is on its way until then. */
    lastChange: Promise.resolve<SendStatus | undefined>(undefined),
    /** Done when what was kept is there. */
    isReady: bringBack(),
    isUnchanged: (): boolean => writing.value.data.value === unchanged,
    /** What is being written leaves, and the next one begins. */
    release(): void {
      drafts.value = [...drafts.value, begin(nothing)];
      shelf?.keep();
    },
    /** Behind what is written there, in a line of its own. */
    add(typed: string): void {
      if (typed) writing.value.put([{ text: writing.value.hasNothing() ? typed : `\n${typed}` }]);
    },
    /** A text leaves, too, that has never stood in an editor. */
    follow(typed: string): void {
      drafts.value = [...leaving.value, begin({ data: [{ children: [{ text: typed }] }], imglist: [] }), writing.value];
      shelf?.keep();
    },
    drop,
    takeBack,
    giveBack,
    write: async (): Promise<void> => shelf?.write(),
    /** Nothing of it is left. */
    clear(): void {
      for (const draft of drafts.value) draft.end();
      drafts.value = [begin(nothing)];
      shelf?.keep();
    },
  };
}

const placesKey: InjectionKey<Map<string, DraftPlace>> = Symbol("draftPlaces");

/** What is being written in the boards of this window. */
export function useDrafts() {
  const { Api, Logic, getGlobal } = usePlatform();
  const { toast } = useMessages();
  const { blackboard: state } = useBoardWindow().store.state;
  const host = { Api, Logic, getGlobal, toast };
  const places = useForPage(placesKey, () => new Map<string, DraftPlace>());

  return {
    /** `text`: that of the message to be changed, unless the member has begun to change it. */
    at(place: Place, text?: EditorData): DraftPlace {
      const key = keyOf(place);
      const known = places.get(key);
      if (known && !known.isUnchanged()) return known;
      const { blackid, post, edited } = place;
      const id = edited ? `edit_${edited.replyid ?? edited.postid}` : (post?.postid ?? blackid);
      const [vid, isReply] = [state.WHOAMI, post !== undefined];
      const shelfOf = (describe: () => KeptDraft): Shelf => ({
        read: () => readLocalStorage(id, vid, isReply),
        keep: () => keepDraft(id, describe, vid, isReply),
        write: () => writeLocalStorage(id, describe(), vid, isReply),
      });
      const created = createDraftPlace(host, shelfOf, text);
      places.set(key, created);
      return created;
    },
    /** For a host that sends by itself, and keeps nothing. */
    separate: (): DraftPlace => createDraftPlace(host, () => undefined),
    /** What is written in a board and not sent; with `postid` only below that post, or with "" only as a post of its own. */
    leftIn: (blackid: string, postid?: string): readonly EditorData[] =>
      [...places]
        .filter(
          ([key, at]) => !at.isUnchanged() && key.startsWith(postid === undefined ? `${blackid} ` : `${blackid} ${postid} `),
        )
        .flatMap(([, { leaving, writing }]) => [...leaving.value, writing.value])
        .flatMap((draft) => (draft.hasNothing() ? [] : draft.data.value)),
    /** An older message has been changed, or stays as it is. Somebody may have begun to change it once more. */
    forget(place: Place, at: DraftPlace): void {
      if (places.get(keyOf(place)) !== at) return;
      places.delete(keyOf(place));
      at.clear();
    },
  };
}
