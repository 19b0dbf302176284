import { useContactPicker } from "@/renderer/members/useContactPicker";
import { usePlatform } from "@/renderer/platform/platform";

export type PickedContact = {
  readonly vid: string;
  readonly name: string;
  readonly shortName?: string;
  readonly imageUrl?: string;
};
type Question = {
  /** Halyx has its own. */
  readonly title: string;
  /** They can't be picked again. */
  readonly knownIds?: readonly string[];
  /** What else Halyx is told. */
  readonly more?: Readonly<Record<string, unknown>>;
};

/** Asks for colleagues, by Halyx or without it by the company's directory. Nobody is an answer, too. */
export function usePickContacts() {
  const { AppIPC, standAlone } = usePlatform();
  const askDirectory = useContactPicker();

  return async ({ title, knownIds = [], more }: Question): Promise<readonly PickedContact[]> => {
    if (await standAlone.checkIsStandalongLogin()) {
      const chosen = await askDirectory({ title, knownIds, isDisableDepartment: true });
      return chosen.flatMap(({ userId: vid, name, iconurl: imageUrl }) => (vid ? [{ vid, name, imageUrl }] : []));
    }
    const { selectedContacts = [] } = await AppIPC.request<{
      readonly selectedContacts?: ReadonlyArray<Omit<PickedContact, "vid"> & { readonly vid: string | number }>;
    }>("halyx/selectContacts", { ...more, disabledUserIds: knownIds });
    return selectedContacts.flatMap((one) => (one.vid && one.name ? [{ ...one, vid: String(one.vid) }] : []));
  };
}
