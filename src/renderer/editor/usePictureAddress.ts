import { readDriveOrigins } from "@/renderer/links/isOnDriveServer";
import { usePlatform } from "@/renderer/platform/platform";

/**
 * Where this page gets a picture of the drive server: the way there adds the session. For those of other servers the answer is
 * nothing. `onNews` is called once more of them can be shown than before.
 */
export function usePictureAddress(onNews: () => void): (src: string) => string | undefined {
  const platform = usePlatform();
  const { serverBase } = platform.Logic;
  const hosts = new Set([serverBase.split("/").at(-1)]);
  void readDriveOrigins(platform).then((origins) => {
    const before = hosts.size;
    for (const origin of origins) hosts.add(new URL(origin).host);
    if (hosts.size > before) onNews();
  });
  return (src) => {
    if (!/^https?:/i.test(src) || !URL.canParse(src)) return undefined;
    const { host, pathname, search } = new URL(src);
    return serverBase !== "" && hosts.has(host) ? serverBase + pathname + search : undefined;
  };
}
