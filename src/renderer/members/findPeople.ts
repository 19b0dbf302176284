import type { Platform } from "@/renderer/platform/platform";

export type FoundPerson = { readonly vid: string; readonly name: string; readonly url?: string };

/** Colleagues by what is typed of their names; by an empty text those whom the member was last in touch with. */
export async function findPeople(
  { Api, invoke, standAlone }: Pick<Platform, "Api" | "invoke" | "standAlone">,
  text: string,
  isPartner?: boolean,
): Promise<readonly FoundPerson[]> {
  if (await standAlone.checkIsStandalongLogin()) return findInDirectory(invoke, text, isPartner);
  if (text === "") {
    const { persons = [] } = await Api.getRecentContacts();
    return persons.map(({ vid, name, imageUrl: url }) => ({ vid, name, url }));
  }
  const found = await Api.searchUsers({ searchContent: text });
  return found.map(({ userId: vid, name, iconurl: url }) => ({ vid, name, url }));
}

/** The same without Halyx: the company's own directory knows them. */
export async function findInDirectory(
  invoke: Platform["invoke"],
  text: string,
  isPartner?: boolean,
): Promise<readonly FoundPerson[]> {
  const found = await (text === ""
    ? invoke("PartyManager.getRecentContacts")
    : invoke("PartyManager.searchUsers", text, isPartner));
  return (found ?? []).map(({ userId: vid, name, iconurl: url }) => ({ vid, name, url }));
}
