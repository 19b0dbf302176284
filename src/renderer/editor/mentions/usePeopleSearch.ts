import { shallowRef, watch } from "vue";
import { findPeople, type FoundPerson } from "@/renderer/members/findPeople";
import { usePlatform } from "@/renderer/platform/platform";

/** Colleagues by what is typed of their names, before that those whom the member was last in touch with. Only those who are allowed. */
export function usePeopleSearch(keyword: () => string | undefined, isAllowed: (vid: string) => boolean) {
  const platform = usePlatform();
  const people = shallowRef<readonly FoundPerson[]>([]);

  watch(keyword, async (text, _before, onCleanup) => {
    let isNewest = true;
    onCleanup(() => (isNewest = false));
    if (text === undefined) return void (people.value = []);
    const found = await findPeople(platform, text).catch(() => []); // logged by the road that was taken
    if (isNewest) people.value = found.filter(({ vid }) => isAllowed(vid));
  });
  return people;
}
