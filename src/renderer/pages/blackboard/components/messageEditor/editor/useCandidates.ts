/*
 * Builds the list that opens while a mention, a board or a bot command is being typed, and turns
 * the chosen entry into children for the text. The trigger drives it: `open` decides whether there
 * is a list, a watcher searches contacts for mentions, and `candidates` groups what the store, the
 * search and the commands offer. `entries` and `choose` read the same groups, so a key is good for
 * the list as it stands now. The running search is kept in `search`, where `findMentioned` can
 * wait for it.
 */
import { computed, shallowRef, watch } from "vue";
import type { MenuContent, MenuItem } from "@/renderer/components/overlay/menuItems";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { FoundContact } from "@/renderer/pages/blackboard/hostUtils";
import {
  lastUsedCommand,
  openParameter,
  wordOf,
  type Command,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import type { EditorChild } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import type { CaretTrigger } from "@/renderer/pages/blackboard/components/messageEditor/editor/useMessageText";
import type { InputHost } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { usePickContacts } from "@/renderer/pages/blackboard/usePickContacts";
import { Logger } from "@/renderer/platform/Logger";

type Person = { readonly vid: string; readonly name: string; readonly url?: string };
/** `children` take the place of what was typed; nothing when the member has thought better of it. */
type Candidate = { readonly item: MenuItem; readonly choose: () => readonly EditorChild[] | Promise<readonly EditorChild[]> };

const everybody: Person = { vid: "0", name: "所有人" };
/** More can't be read: one more sign finds them. */
const mostPeople = 50;
const logger = new Logger("renderer/pages/blackboard/useCandidates");

const mentionOf = ({ vid, name }: Pick<Person, "vid" | "name">): EditorChild => ({ type: "mention", character: name, uin: vid });

/** What can stand in the place of the "@", "#" or "/" that is being typed. */
export function useCandidates(
  trigger: () => CaretTrigger | undefined,
  {
    from,
    members,
    commands,
    translate,
    onCommand,
  }: {
    /**
     * Bot commands are offered only where this is "", and the entry for everybody is left out
     * where it is "postDetail".
     */
    readonly from: () => InputHost;
    /** Of the board, as far as they are known. */
    readonly members: () => readonly string[];
    readonly commands: () => readonly Command[];
    readonly translate: (text: string) => string;
    readonly onCommand: (command: Command) => void;
  },
) {
  const { store, $utils, actions } = useBoardWindow();
  const pickContacts = usePickContacts();
  const { blackboard: state } = store.state;

  /** Where the list was closed by hand: it stays so until something else is typed. */
  const dismissed = shallowRef<number>();
  // Typing moves the caret but not the start: at 5 with length 3 and at 6 with length 4 both give
  // 2. That is why a closed list stays closed while the same word grows.
  const startOf = ({ at, length }: CaretTrigger): number => at - length;
  const open = computed(() => {
    const typed = trigger();
    if (!typed || startOf(typed) === dismissed.value) return undefined;
    return typed.kind === "botcommand" && from() !== "" ? undefined : typed;
  });
  // Without this a new sign typed later at the same place would find its list still closed.
  watch(trigger, (typed) => typed || (dismissed.value = undefined));

  // People with a `corpName` are left out; an answer without `persons` counts as an empty one.
  const searchPeople = async (keyword: string): Promise<readonly FoundContact[]> => {
    const { persons = [] } = await $utils.searchContacts({ keyword });
    return persons.filter(({ corpName }) => !corpName);
  };
  // Begins settled and empty, so waiting for it before anything was searched gives nobody instead
  // of hanging.
  let search = Promise.resolve<readonly FoundContact[]>([]);
  /** By the word that is being typed; nothing without an answer. */
  const found = shallowRef<readonly FoundContact[]>();
  // Ends `isSearching` when no answer comes, and keeps `isWord` false: a failed search is no proof
  // that nobody is called so.
  const hasFailed = shallowRef(false);
  // Gives "" until the module has loaded, which matches no typed word; until then names are found
  // by their own letters alone. Setting it lets the lists be computed again.
  const readings = shallowRef<(name: string) => string>(() => "");
  watch(
    () => (open.value?.kind === "mention" ? open.value.keyword : undefined),
    async (keyword, _before, onCleanup) => {
      found.value = undefined;
      hasFailed.value = false;
      if (keyword === undefined) return;
      let isNewest = true;
      // Vue calls this before the next run, so a late answer to an older keyword can't replace
      // that to the newer one.
      onCleanup(() => (isNewest = false));
      if (keyword !== "") void import("@/renderer/utils/readName").then(({ readName }) => (readings.value = readName));
      try {
        // Kept before it is awaited, so that `findMentioned` can wait for a search that is still
        // under way.
        search = searchPeople(keyword);
        const persons = await search;
        if (!isNewest) return;
        found.value = persons;
        await actions.getMemberInfoList(persons.slice(0, mostPeople).map(({ vid }) => vid)); // for their pictures
      } catch (error) {
        logger.warn("searchContacts error", error);
        // When `found` is set already, it was the reading of member infos that failed: the people
        // stay in the list.
        if (isNewest && !found.value) hasFailed.value = true;
      }
    },
    { immediate: true },
  );

  /** Whose whole name was typed comes first. Of several with one name it is mostly a colleague from here who is meant. */
  function peopleFor(keyword: string, persons = found.value ?? []): readonly Person[] {
    const wanted = keyword.toLowerCase();
    // A name fits if it holds the keyword anywhere, or if its reading begins with it. An empty
    // keyword fits every name.
    const isWanted = ({ name }: Person): boolean =>
      name.toLowerCase().includes(wanted) || (wanted !== "" && readings.value(name).startsWith(wanted));
    const known = [...state.recentContacts, ...Object.values(state.userinfoMap)].map(
      ({ userId = "", name, iconurl: url }): Person => ({ vid: userId, name, url }),
    );
    // Relies on the recent contacts standing first in `known`.
    const recent = known.slice(0, state.recentContacts.length);
    const all = [...known.filter(isWanted), ...persons];
    const fromHere = new Set(members());
    const people = new Map<string, Person>();
    // Recent contacts go first, then members of the board, then the rest. The map keeps the first
    // place of a `vid`, so someone who is in several lists appears once. Those without a `vid` or
    // a name are dropped, and the picture is taken from the store, where the watcher has it
    // loaded.
    for (const person of [...recent.filter(isWanted), ...all.filter(({ vid }) => fromHere.has(vid)), ...all])
      if (person.vid && person.name && !people.has(person.vid))
        people.set(person.vid, { ...person, url: state.userinfoMap[person.vid]?.iconurl });
    const isWhole = ({ name }: Person): number => Number(name.toLowerCase() === wanted);
    // The sort is stable: whole names move to the front and otherwise the order from above
    // remains. It is cut after sorting, so a whole name far down isn't lost.
    return [...people.values()].toSorted((one, other) => isWhole(other) - isWhole(one)).slice(0, mostPeople);
  }

  const pickFromAddressBook = async (): Promise<readonly EditorChild[]> =>
    (await pickContacts({ title: "选择成员" })).map(mentionOf);

  // The group with the address book is there even when nobody fits, so a mention has something to
  // choose.
  const people = (keyword: string): ReadonlyArray<readonly Candidate[]> => [
    [
      ...(keyword === "" && from() !== "postDetail"
        ? [{ item: { key: "0", value: everybody.name, icon: "team" as const }, choose: () => [mentionOf(everybody)] }]
        : []),
      ...peopleFor(keyword).map((person) => ({
        item: { key: person.vid, name: person.name, avatar: { id: person.vid, name: person.name, url: person.url } },
        choose: () => [mentionOf(person)],
      })),
    ],
    [{ item: { key: "-1", value: "从通讯录选择...", icon: "search" }, choose: pickFromAddressBook }],
  ];

  // Unlike people, boards fit by the beginning of their name; an empty keyword lists them all.
  const boards = (keyword: string): readonly Candidate[] =>
    state.blackboardList
      .map(({ info }) => info)
      .filter(({ name }) => name.toLowerCase().startsWith(keyword.toLowerCase()))
      .map(({ blackboard_id: blackboardId, name, creator_vid: creator }) => ({
        item: { key: blackboardId, name, icon: "hash" },
        choose: () => [{ type: "hash", name, blackboardId, creator: creator ?? "" }],
      }));

  function commandsFor(keyword: string): readonly Candidate[] {
    const all = commands();
    const lineOf = ({ cmd, cmd_parm = "" }: Command): string => `${cmd} ${cmd_parm}`;
    const candidateOf = (command: Command, key: string, mark = ""): Candidate => ({
      item: {
        key,
        name: lineOf(command),
        desc: mark || command.description,
        end: mark ? translate(mark) : command.name,
      },
      choose() {
        onCommand(command);
        // A command whose parameter is open becomes a word of its own, another one its line as
        // plain text.
        return [openParameter(command) ? wordOf(command) : { text: lineOf(command) }];
      },
    });
    if (keyword.length > 1) {
      const wanted = keyword.toLowerCase();
      // The keys are places in the filtered list, so the same command can have another key after
      // the next sign.
      return all.filter((one) => lineOf(one).toLowerCase().startsWith(wanted)).map((one, at) => candidateOf(one, String(at)));
    }
    const last = lastUsedCommand();
    const used = all.find(
      ({ webhookid, cmd, cmd_parm }) => webhookid === last?.webhookid && cmd === last.cmd && cmd_parm === last.cmd_parm,
    );
    // With up to one sign typed all commands are listed, the one used last in front and not
    // repeated below. If it is the second of three, the keys are "last", "0" and "2".
    return [
      ...(used ? [candidateOf(used, "last", "上次使用")] : []),
      ...all.flatMap((one, at) => (one === used ? [] : [candidateOf(one, String(at))])),
    ];
  }

  const candidates = computed((): ReadonlyArray<readonly Candidate[]> => {
    if (!open.value) return [];
    const { kind, keyword } = open.value;
    if (kind === "mention") return people(keyword);
    const found = kind === "hash" ? boards(keyword) : commandsFor(keyword);
    // An empty group is left out, so no match gives no entries at all.
    return found.length > 0 ? [found] : [];
  });

  return {
    open,
    /** Nobody is called so, as far as is known: it may be no name at all. */
    isWord: computed(
      () =>
        open.value?.kind === "mention" &&
        open.value.keyword !== "" &&
        peopleFor(open.value.keyword).length === 0 &&
        !hasFailed.value,
    ),
    isSearching: computed(() => open.value?.kind === "mention" && found.value === undefined && !hasFailed.value),
    /** Whom the name means that is being searched; nothing when nobody is called so. */
    async findMentioned(keyword: string): Promise<EditorChild | undefined> {
      // Uses the awaited answer, not `found`, which is empty while the search runs. If that search
      // fails, this rejects as well.
      const [person] = peopleFor(keyword, await search);
      return person && mentionOf(person);
    },
    entries: computed((): MenuContent => candidates.value.map((group) => group.map(({ item }) => item))),
    // Remembers the start of the word; with no list open it clears what was remembered.
    close: (): void => void (dismissed.value = open.value && startOf(open.value)),
    // A key that is no longer in the list gives no children, the same answer as for a choice that
    // was given up.
    choose: async (key: MenuItem["key"]): Promise<readonly EditorChild[]> =>
      (await candidates.value
        .flat()
        .find(({ item }) => item.key === key)
        ?.choose()) ?? [],
  };
}
