import { useRouter } from "vue-router";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/pages/login/useSignIn");

/** The member about to be signed in, as the pages show them. */
export type Entrant = {
  readonly corpId: string;
  readonly vid: string;
  readonly scanSource: "hx" | "tk";
  readonly avatar: string;
  readonly nickname: string;
  readonly corpLogo: string;
  /** Companies of the account. */
  readonly corpsLength: number;
};

/** What the pages between the code and the main window share. */
export function useSignIn() {
  const { getGlobal, invoke: client, Logic, standAlone } = usePlatform();
  const router = useRouter();
  const invoke = client.invokeForbidCancelWhenRouteChange;
  const loginWindow = () => getGlobal("mainProcessModule").LoginWindowController;

  /** Halyx is silent, or nobody is signed in to it. */
  const hasOtherMember = async (vid: string): Promise<boolean> => {
    if (await standAlone.checkIsStandalongLogin()) return false;
    const reply = await Logic.halyx_getVid({ isNotNeedCode: true }).catch(() => undefined);
    return reply?.ret === 0 && reply.data?.vid !== undefined && String(reply.data.vid) !== vid;
  };

  async function goToMainWindow(corpId: string, vid: string): Promise<void> {
    if (await hasOtherMember(vid)) {
      await invoke("LoginManager.clearLoginAccountInfo");
      await router.replace({ name: "scanCodeFollowHalyx", query: { halyxAuthLoginError: "true" } });
    } else await loginWindow().goToMainWindow(corpId, vid);
  }

  return {
    invoke,
    logger,
    goToMainWindow,
    goBackLoginScanCode: () => loginWindow().goBackToLoginScanPage(),

    /** Into the company, when it has a drive. */
    async enterCompany({ corpId, vid, avatar, corpLogo, ...who }: Entrant): Promise<void> {
      const { is_disk_open: isOpen } = (await invoke("LoginManager.checkDiskOpenAndVidIsAdmin", corpId, vid)) ?? {};
      if (isOpen) return goToMainWindow(corpId, vid);
      const pictures = { avatar: encodeURIComponent(avatar), corpLogo: encodeURIComponent(corpLogo) };
      await router.push({ name: "loginOpenDisk", query: { corpid: corpId, vid, ...who, ...pictures } });
    },
  };
}
