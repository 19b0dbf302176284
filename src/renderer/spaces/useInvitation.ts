/*
 * Gives away a space's link in two ways: as text on the clipboard, or as a card forwarded through
 * Halyx. For the text `describeInvitation` moves the link's path onto the addresses that the
 * company's server settings name. The card carries the link unchanged, in one of two shapes that
 * depend on the version of Halyx. `shareLinkSelectd` is true for a moment after copying.
 */
import { onScopeDispose, shallowRef } from "vue";
import type { AdminServerConfig } from "@/common/contract/mainService";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { cardPictures } from "@/common/packageFacts";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { SpacePermissionReportNames } from "@/renderer/items/DriveConstants";
import { useI18n } from "@/renderer/i18n/i18n";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import type { SpaceMembers } from "@/renderer/spaces/useSpaceMembers";

const copiedMarkMs = 2_000;
/** From this version on Halyx has cards for links. */
const linkCardVersion = "3.0.22";

type Invited = Pick<SpaceItem, "name" | "spaceShareLink">;

/** The link in a sentence for those who get it, under each address that the company has named; else as it is. */
export function describeInvitation(
  { name, spaceShareLink: link }: Invited,
  config: Partial<AdminServerConfig>,
  translate: (key: string) => string,
): string {
  // The name goes in through a function, because `$` signs in a plain replacement string have a
  // meaning of their own.
  const sentence = translate("加入空间「spaceName」 一起共享企业文件 - ").replace("spaceName", () => name);
  // Everything before this path is dropped when the address is replaced. With -1 both lines are
  // filtered out and the link stays whole.
  const pathAt = link.indexOf("cgi-bin/disk/s");
  const protocol = config.nimbra_enable_ssl ? "https://" : "http://";
  const lines = [
    { title: "外网可访问：", address: config.remote_address, port: config.remote_port },
    { title: "内网可访问：", address: config.local_address, port: config.local_port },
  ]
    .filter(({ address, port }) => pathAt >= 0 && address && port)
    .map(({ title, address, port }) => `\n${translate(title)}${protocol}${address}:${port}/${link.slice(pathAt)}`);
  return sentence + (lines.join("") || link);
}

/** Gives away the link with which others can join a space. */
export function useInvitation({ space, setting, report }: Pick<SpaceMembers, "space" | "setting" | "report">) {
  const { Api, AppIPC, Logic } = usePlatform();
  const { tips } = useMessages();
  const tellFailure = useFailureNote();
  const { translate } = useI18n();
  const { space_invite: reportNames } = SpacePermissionReportNames;

  const shareLinkSelectd = shallowRef(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Otherwise the timer would outlive the component that shows the mark.
  onScopeDispose(() => clearTimeout(timer));

  async function copySpaceShareLink(): Promise<void> {
    report(reportNames.copy);
    if (!space.value?.spaceShareLink) return;
    // If the settings can't be read the copy still goes ahead, with the link as it is.
    const config = (await Api.halyx_getHalyxAdminServerConfig().catch(() => undefined)) || {}; // logged there
    await Logic.copy(describeInvitation(space.value, config, translate));
    // A second copy starts the time anew: after copies at 0 and 1.5 seconds the mark goes at 3.5,
    // where the first timer would have ended it at 2.
    clearTimeout(timer);
    shareLinkSelectd.value = true;
    timer = setTimeout(() => (shareLinkSelectd.value = false), copiedMarkMs);
    tips({ type: "success", message: translate("已复制邀请链接") + translate(", 仅企业成员可访问") });
  }

  async function forwardToHalyx(): Promise<void> {
    const { name: title = "", spaceShareLink: link = "" } = space.value ?? {};
    if (!setting.value.enable_share_url || !link) return;
    const card = { title, desc: translate("加入共享空间，与空间成员实时共享文件"), link, imgUrl: cardPictures.space };
    try {
      const hasLinkCards = await Api.isGteHalyxVersion(linkCardVersion);
      const cards = hasLinkCards ? { nimbraLinks: [{ type: "link", ...card }] } : { forms: [{ ...card, formId: "" }] };
      await AppIPC.request("halyx/forwardDocumentsToHalyx", cards, { needCallback: false });
      // Reported after the request has gone through, while copying is reported at the click, even
      // without a link.
      report(reportNames.forward);
    } catch (error) {
      tellFailure(error);
    }
  }

  return { shareLinkSelectd, copySpaceShareLink, forwardToHalyx };
}
