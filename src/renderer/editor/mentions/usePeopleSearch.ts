import { shallowRef, watch } from "vue";
import { usePlatform } from "@/renderer/platform/platform";

type Person = { readonly vid: string; readonly name: string; readonly url?: string };

/** Colleagues by what is typed of their names, before that those whom the member was last in touch with. Only those who are allowed. */
export function usePeopleSearch(keyword: () => string | undefined, isAllowed: (vid: string) => boolean) {
  const { Api, invoke, standAlone } = usePlatform();
  const people = shallowRef<readonly Person[]>([]);

  async function findPeople(text: string): Promise<readonly Person[]> {
    const hasHalyx = !(await standAlone.checkIsStandalongLogin());
    if (text === "" && hasHalyx) {
      const { persons = [] } = await Api.getRecentContacts();
      return persons.map(({ vid, name, imageUrl: url }) => ({ vid, name, url }));
    }
    const found = hasHalyx
      ? await Api.searchUsers({ searchContent: text })
      : await (text === "" ? invoke("PartyManager.getRecentContacts") : invoke("PartyManager.searchUsers", text));
    return (found ?? []).map(({ userId: vid, name, iconurl: url }) => ({ vid, name, url }));
  }

  watch(keyword, async (text, _before, onCleanup) => {
    let isNewest = true;
    onCleanup(() => (isNewest = false));
    if (text === undefined) return void (people.value = []);
    const found = await findPeople(text).catch(() => []); // logged by the road that was taken
    if (isNewest) people.value = found.filter(({ vid }) => isAllowed(vid));
  });
  return people;
}
