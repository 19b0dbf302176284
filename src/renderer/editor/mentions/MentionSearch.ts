/*
 * Keeps track of the "@" word before the caret while it is being typed. With each transaction the
 * plugin state is worked out anew from the text before the caret; `findMentionSearch` reads it,
 * and a decoration marks the word. `closeMentionSearch` shuts the list through a transaction's
 * metadata.
 */
import { Extension } from "@tiptap/core";
import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

/** An "@" that somebody is typing a name behind. */
type SearchedMention = { readonly from: number; readonly to: number; readonly keyword: string };

/**
 * At most one of the two is set; neither when there is no "@" word or it hasn't been opened.
 */
type SearchState = {
  readonly search?: SearchedMention;
  /** Where the list was closed: it stays so until another "@". */
  readonly closedAt?: number;
};

const key = new PluginKey<SearchState>("mentionSearch");
const atom = "\uFFFC";

function findSearch({ selection }: EditorState): SearchedMention | undefined {
  const { $from, empty } = selection;
  if (!empty || !$from.parent.isTextblock || $from.parent.type.spec.code) return undefined;
  // An "@" more than 30 positions back isn't found. Atoms count as one sign that the pattern
  // refuses, so a search never reaches across a mention.
  const before = $from.parent.textBetween(Math.max(0, $from.parentOffset - 30), $from.parentOffset, "", atom);
  const [found, keyword = ""] = /@([^\s@\uFFFC]*)$/.exec(before) ?? [];
  return found === undefined ? undefined : { from: $from.pos - found.length, to: $from.pos, keyword };
}

export const findMentionSearch = (state: EditorState): SearchedMention | undefined => key.getState(state)?.search;

/** The element around it, beside which its list stands. */
export const markOfSearch = "nb_mentionSearch";

export const MentionSearch = Extension.create({
  name: "mentionSearch",
  addCommands: () => ({
    closeMentionSearch:
      () =>
      ({ tr }) => {
        tr.setMeta(key, "close");
        return true;
      },
  }),
  addProseMirrorPlugins: () => [
    new Plugin<SearchState>({
      key,
      state: {
        init: () => ({}),
        apply(change, { search: before, closedAt: closed }, _old, state) {
          const search = findSearch(state);
          // Only typing opens it: the caret may come to an old address.
          if (!search || (!before && !change.docChanged)) return {};
          // The closed place moves along with edits before it, so it still equals the start of the
          // same "@".
          const closedAt = change.getMeta(key) === "close" ? search.from : closed && change.mapping.map(closed, -1);
          return closedAt === search.from ? { closedAt } : { search };
        },
      },
      props: {
        decorations(state) {
          const search = findMentionSearch(state);
          return search && DecorationSet.create(state.doc, [Decoration.inline(search.from, search.to, { class: markOfSearch })]);
        },
      },
    }),
  ],
});

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    mentionSearch: { closeMentionSearch: () => ReturnType };
  }
}
