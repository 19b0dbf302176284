import { onScopeDispose, watch, type ShallowRef } from "vue";
import type { Setting } from "@/renderer/platform/Setting";

const keptAfterMs = 1000;

/** The line stands where the member has left it, also after the next start. */
export function keepLeftBarWidth(
  leftBarWidth: ShallowRef<number>,
  { fetchUserSettingByLocal, updateUserSettingByLocal }: Pick<Setting, "fetchUserSettingByLocal" | "updateUserSettingByLocal">,
): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let kept = 0;
  watch(leftBarWidth, (width) => {
    clearTimeout(timer);
    if (width === kept) return;
    timer = setTimeout(() => {
      kept = width;
      updateUserSettingByLocal({ leftBarWidth: width }).catch(() => {}); // logged by the client
    }, keptAfterMs);
  });
  onScopeDispose(() => clearTimeout(timer));

  fetchUserSettingByLocal()
    .then((setting) => {
      kept = setting?.leftBarWidth ?? 0;
      leftBarWidth.value ||= kept;
    })
    .catch(() => {}); // logged by the client
}
