import { shallowRef, watch } from "vue";
import { findPeople, type FoundPerson } from "@/renderer/members/findPeople";
import { usePlatform } from "@/renderer/platform/platform";

type FoundPeople = {
  readonly people: readonly FoundPerson[];
  /** They are those of an earlier word, and the answer to this one may name others. */
  readonly areOld?: boolean;
};

/** Colleagues by what is typed of their names, before that those whom the member was last in touch with. Only those who are allowed. */
export function usePeopleSearch(keyword: () => string | undefined, isAllowed: (vid: string) => boolean) {
  const platform = usePlatform();
  const found = shallowRef<FoundPeople>({ people: [] });

  watch(keyword, async (text, _before, onCleanup) => {
    let isNewest = true;
    onCleanup(() => (isNewest = false));
    if (text === undefined) return void (found.value = { people: [] });
    const { people: before } = found.value;
    const fitting = before.filter(({ name }) => name.toLowerCase().includes(text.toLowerCase()));
    found.value = fitting.length > 0 ? { people: fitting } : { people: before, areOld: true };
    const people = await findPeople(platform, text).catch(() => []); // logged by the road that was taken
    if (isNewest) found.value = { people: people.filter(({ vid }) => isAllowed(vid)) };
  });
  return found;
}
