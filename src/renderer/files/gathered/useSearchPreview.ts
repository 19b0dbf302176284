import { onScopeDispose, shallowRef } from "vue";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";

const typedPauseMs = 200;

/** When a search box shows its `FileSearchPreview`, and for what. */
export function useSearchPreview() {
  const globalSearchKeyword = shallowRef("");
  /** What the preview looks for; without it there is none. */
  const searchPreviewKeyword = shallowRef("");
  /** What is marked there. */
  const chosen = shallowRef<MenuItem["key"]>();

  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));
  function closePreview(): void {
    clearTimeout(timer);
    searchPreviewKeyword.value = "";
  }
  function previewSoon(): void {
    chosen.value = undefined; // it was found for another word
    clearTimeout(timer);
    timer = setTimeout(() => (searchPreviewKeyword.value = globalSearchKeyword.value.trim()), typedPauseMs);
  }
  return { globalSearchKeyword, searchPreviewKeyword, chosen, closePreview, previewSoon };
}
