/*
 * Searches a while after typing stops and publishes the result beside the text. Each change of the
 * text drops the old result and restarts the pause, while `searchAgain` asks at once, as for a
 * retry.
 */
import { onScopeDispose, shallowRef, watch } from "vue";
import type { DirectoryRow } from "@/common/contract/directoryRow";

const pauseMs = 300;

/** What was found for the text that stands in the box now, and for no other. */
type Found = { readonly rows: readonly DirectoryRow[]; readonly hasFailed?: boolean };

export function useDirectorySearch(search: (text: string) => Promise<readonly DirectoryRow[]>) {
  const searchText = shallowRef("");
  const found = shallowRef<Found>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let asked = 0;

  async function searchAgain(): Promise<void> {
    clearTimeout(timer);
    const number = ++asked;
    const text = searchText.value;
    if (text === "") return;
    const answer = await search(text).catch(() => undefined); // logged by the client
    // An answer counts only if no newer search or change of text has raised `asked`; a late one
    // for "An" can't show under "Ann".
    if (number === asked) found.value = answer ? { rows: answer } : { rows: [], hasFailed: true };
  }

  watch(
    searchText,
    () => {
      asked += 1;
      found.value = undefined;
      clearTimeout(timer);
      timer = setTimeout(() => void searchAgain(), pauseMs);
    },
    { flush: "sync" },
  );
  onScopeDispose(() => clearTimeout(timer));

  return { searchText, found, searchAgain };
}
