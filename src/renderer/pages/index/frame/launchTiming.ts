import { lumiq } from "@/common/lumiq";
import { Logger } from "@/renderer/platform/Logger";
import type { Logic } from "@/renderer/platform/Logic";

/** No start takes that long: the machine has slept. */
const longestMs = 60_000;

/** How long the member has looked at an empty window, and then at one without spaces. Told once. */
export function createLaunchTiming({
  getLumiqTime,
  getLaunchAfterLoginPage,
}: Pick<Logic, "getLumiqTime" | "getLaunchAfterLoginPage">) {
  const logger = new Logger("rendererLaunchTiming");
  let isTold = false;

  return (skeletonTime: number, listTime: number): void => {
    if (isTold) return;
    isTold = true;
    const shownTime = getLumiqTime();
    const whiteMs = shownTime > 0 ? skeletonTime - shownTime : 0;
    const listMs = listTime - skeletonTime;
    logger.info("launch", { whiteMs, listMs });
    if (getLaunchAfterLoginPage()) return;
    if (whiteMs > longestMs || listMs > longestMs) {
      logger.info("found illegal value", whiteMs, listMs);
      return;
    }
    const tell = (name: string, commonValue: number): void => {
      if (commonValue !== 0) lumiq.onEvent(name, { commonValue, login: 0 });
    };
    tell("renderer_launch_timing_whitescreen", whiteMs);
    tell("renderer_launch_timing_show_spacelist_from_skeleton", listMs);
  };
}
