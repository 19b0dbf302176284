/*
 * Maps a getter for the current file to a computed kind of viewer, by asking four predicates in
 * turn.
 */
import { computed, type ComputedRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { usePreviewTypes } from "@/renderer/files/operations/usePreviewTypes";
import type { ViewerKind } from "@/renderer/pages/preview/viewers";

/** As what a file can be shown: its extension tells. */
export function useViewerKind(file: () => Pick<UIFileItem, "name"> | undefined): ComputedRef<ViewerKind | undefined> {
  const { isPreviewImage, isPreviewVideo, isPreviewMusic, isPreviewOffice } = usePreviewTypes();
  const kinds = [
    ["image", isPreviewImage],
    ["video", isPreviewVideo],
    ["audio", isPreviewMusic],
    ["document", isPreviewOffice],
  ] as const;
  // The first predicate that accepts the file wins, so the order of the list matters if two would.
  // Without a match the value is undefined.
  return computed(() => kinds.find(([, isOfKind]) => isOfKind(file()))?.[0]);
}
