import { HOST } from "@/common/constants/driveHost";
import { getDocLinkType, type DocLinkType } from "@/renderer/pages/blackboard/content/linkCards";
import { usePlatform } from "@/renderer/platform/platform";

/** What an address of the company's drive server leads to; nothing for any other. */
export function useLinkKind(): (link: string) => DocLinkType | undefined {
  const { Logic } = usePlatform();
  return (link) => getDocLinkType(link, [HOST, Logic.serverBase.replace("/~/", "")]);
}
