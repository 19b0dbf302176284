import type { SharedLink } from "@/common/contract/boardRecords";
import type { Events } from "@/common/events";
import type { BoardEvents } from "@/renderer/pages/blackboard/boardEvents";
import type { Platform } from "@/renderer/platform/platform";

const frameMs = 16;

/** Twenty posts may have eighty links: those that one frame brings are looked up in a single request. */
export function createSharedLinks($bus: Pick<Events<BoardEvents>, "on">, Api: Pick<Platform["Api"], "batchGetShareUrlInfo">) {
  const known = new Map<string, Promise<SharedLink | undefined>>();
  let wanted = new Set<string>();
  let asking: Promise<readonly SharedLink[]> | undefined;

  async function ask(): Promise<readonly SharedLink[]> {
    await new Promise((resolve) => setTimeout(resolve, frameMs)); // a hidden window draws no frames
    const share_urls = [...wanted];
    wanted = new Set();
    asking = undefined;
    return (await Api.batchGetShareUrlInfo({ share_urls }))?.share_url_infos ?? [];
  }

  async function read(url: string): Promise<SharedLink | undefined> {
    wanted.add(url);
    return (await (asking ??= ask())).find(({ share_url }) => share_url === url);
  }

  $bus.on("LINK_RESOLUTION", ({ share_urls = [] }) => share_urls.forEach((url) => known.delete(url)));

  return {
    /** What could not be told is asked for again the next time. */
    async getSharedLink(url: string): Promise<SharedLink | undefined> {
      const reading = known.get(url) ?? read(url);
      known.set(url, reading);
      let link: SharedLink | undefined;
      try {
        return (link = await reading);
      } finally {
        if (!link && known.get(url) === reading) known.delete(url);
      }
    },
    /** For another board: rights and names may have changed meanwhile. */
    forgetSharedLinks: (): void => known.clear(),
  };
}
