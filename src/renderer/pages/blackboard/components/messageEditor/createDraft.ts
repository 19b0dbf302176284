import { StepMap, type Mappable } from "@tiptap/pm/transform";
import { computed, effectScope, shallowRef, watch, type ComputedRef, type ShallowRef } from "vue";
import type { HeldPlace, Place } from "@/renderer/editor/shared/HeldPlaces";
import type { Command } from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import {
  createPictures,
  mostPictures,
  type Pictures,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/createPictures";
import {
  childrenOf,
  isEmpty,
  isText,
  type EditorChild,
  type EditorValue,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import type { EditorData, LettrioItem } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";

/** What shows the text of a draft. */
type DraftEditor = {
  readonly put: (children: readonly EditorChild[], place?: Place) => void;
  /** Before all that stands there. The caret stays in its text. */
  readonly putFirst: (children: readonly EditorChild[]) => void;
  /** Done when no input method is at work there. */
  readonly composed: () => Promise<void>;
};

/**
 * A message from its first letter until the server has it. Its editor may go before: what is still on its way into it, pictures or
 * what was pasted, arrives here all the same.
 */
export type Draft = {
  readonly id: number;
  readonly text: ShallowRef<EditorValue>;
  readonly card: ShallowRef<LettrioItem | undefined>;
  readonly pictures: Pictures;
  readonly data: ComputedRef<EditorData>;
  /** A reply that also goes to the board's posts. */
  readonly syncToMain: ShallowRef<boolean>;
  /** From the list: of two commands with one word it is the one that was meant. */
  chosenCommand?: Command | undefined;
  /** By it the server knows the message: sent once more it is the same one. */
  token: string | undefined;
  /** The server, a bot or the window has been asked for it, at least once. */
  wasAsked: boolean;
  editor?: DraftEditor | undefined;
  readonly hasNothing: () => boolean;
  /** At the place, else at the caret, else at the end. */
  readonly put: (children: readonly EditorChild[], place?: Place) => void;
  /** For what is still on its way. It is counted as editors count, 1 before the first sign, and outlives them. */
  readonly holdPlace: (place: Place) => HeldPlace;
  /** The editor has changed the text. */
  readonly follow: (change: Mappable) => void;
  /** Takes in what was written before it. Answers whether the two go together. */
  readonly takeIn: (earlier: Draft) => boolean;
  readonly end: () => void;
};

let lastId = 0;

export function createDraft(
  host: Parameters<typeof createPictures>[0],
  initial: EditorData,
  onChange: () => void,
  token?: string,
): Draft {
  const text = shallowRef<EditorValue>(initial.data);
  const card = shallowRef(initial.lettrioItem);
  const pictures = createPictures(host, initial.imglist, () => card.value !== undefined);
  const data = computed((): EditorData => ({
    data: text.value,
    imglist: pictures.imglist.value,
    ...(card.value && { lettrioItem: card.value }),
  }));
  const scope = effectScope(true); // no editor ends it
  scope.run(() => watch(data, onChange, { flush: "sync" }));

  const places = new Map<symbol, Place>();
  function follow(change: Mappable): void {
    for (const [id, place] of places) {
      const from = change.map(place.from, -1); // what is typed there stands behind
      const end = change.mapResult(place.to, -1);
      places.set(id, { from, to: end.deletedBefore ? from : end.pos });
    }
  }
  /** Without an editor. */
  function replace({ from, to }: Place, children: readonly EditorChild[]): void {
    const all = childrenOf(text.value);
    text.value = [{ children: joined(joined(cut(all, 1, from), children), cut(all, to, Infinity)) }];
    follow(new StepMap([from, to - from, lengthOf(children)]));
  }

  const draft: Draft = {
    id: ++lastId,
    text,
    card,
    pictures,
    data,
    syncToMain: shallowRef(false),
    token,
    wasAsked: token !== undefined,
    hasNothing: () => isEmpty(text.value) && pictures.list.value.length === 0 && card.value === undefined,
    put(children, place) {
      const end = 1 + lengthOf(childrenOf(text.value));
      if (draft.editor) draft.editor.put(children, place);
      else replace(place ?? { from: end, to: end }, children);
    },
    holdPlace(place) {
      const id = Symbol("place");
      places.set(id, place);
      return { now: () => places.get(id), release: () => void places.delete(id) };
    },
    follow,
    takeIn(earlier) {
      const shown = [...earlier.pictures.list.value, ...pictures.list.value];
      const cards = [earlier.card.value, card.value].flatMap((one) => one ?? []);
      if (shown.length > mostPictures || cards.length > (shown.length > 0 ? 0 : 1)) return false;
      if (!isEmpty(earlier.text.value)) {
        const first = [...childrenOf(earlier.text.value), ...(isEmpty(text.value) ? [] : [{ text: "\n" }])];
        if (draft.editor) draft.editor.putFirst(first);
        else replace({ from: 1, to: 1 }, first);
      }
      pictures.list.value = shown;
      card.value = cards[0];
      draft.syncToMain.value ||= earlier.syncToMain.value;
      draft.chosenCommand ??= earlier.chosenCommand;
      return true;
    },
    end: () => scope.stop(),
  };
  return draft;
}

const lengthOf = (children: readonly EditorChild[]): number =>
  children.reduce((sum, child) => sum + (isText(child) ? child.text.length : 1), 0);

/** What stands from one place to another. */
function cut(children: readonly EditorChild[], from: number, to: number): readonly EditorChild[] {
  let start = 1;
  return children.flatMap((child): readonly EditorChild[] => {
    const at = start;
    start += lengthOf([child]);
    if (isText(child)) return [{ text: child.text.slice(Math.max(0, from - at), Math.max(0, to - at)) }];
    return at >= from && at < to ? [child] : [];
  });
}

function joined(first: readonly EditorChild[], then: readonly EditorChild[]): readonly EditorChild[] {
  const [last, next] = [first.at(-1), then[0]];
  const areOneText = last && next && isText(last) && isText(next);
  return areOneText ? [...first.slice(0, -1), { text: last.text + next.text }, ...then.slice(1)] : [...first, ...then];
}
