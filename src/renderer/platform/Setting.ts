import type { PageBridge } from "@/common/contract/pageBridge";
import type { SettingChange, UserSettingFields } from "@/common/contract/userSettingManager";
import type { Language } from "@/common/contract/shellModules";
import type { InvokeClient } from "@/common/invoke";
import type { GetGlobal } from "@/renderer/platform/getGlobal";

export type Setting = ReturnType<typeof createSetting>;

/** The member's settings: those of the account, and those of this machine. A failure reaches the caller as it is. */
export function createSetting({ facts }: PageBridge, getGlobal: GetGlobal, invoke: InvokeClient) {
  const shell = () => getGlobal("mainProcessModule").settingController;
  return {
    /** Once as they are stored, once as the server has them; nobody waits. */
    fetchUserSetting: (onAnswer: (setting: UserSettingFields | undefined, isLocal: boolean) => void = () => {}): void => {
      const ask = async (isLocal: boolean): Promise<void> =>
        onAnswer(await invoke("UserSettingManager.fetchUserSetting", isLocal), isLocal);
      ask(true)
        .then(() => ask(false))
        .catch(() => {}); // logged by the client
    },
    fetchUserSettingByLocal: () => invoke("UserSettingManager.fetchUserSetting", true),
    updateUserSetting: (key: keyof SettingChange, value: boolean | number): void => {
      invoke("UserSettingManager.updateUserSetting", { [key]: value }).catch(() => {}); // logged by the client
    },
    updateUserSettingByLocal: (values: Partial<UserSettingFields> = {}) =>
      invoke("UserSettingManager.updateUserSettingByLocal", values),
    updateStorageLocation: (folder: string) => invoke("UserSettingManager.updateStorageLocation", folder),

    autoLaunchEnabled: () => invoke("UserSettingManager.autoLaunchEnabled"),
    setupAutoLaunch: (isOn: boolean) => invoke("UserSettingManager.setAutoLaunchEnable", isOn),
    getAutoLogin: () => shell().getAutoLogin(),
    setAutoLogin: (isOn: boolean) => shell().setAutoLogin(isOn),
    getLanguage: () => shell().getLanguage(),
    getChosenLanguage: () => shell().getChosenLanguage(),
    setLanguage: (language: Language | "systemLanguage") => shell().setLanguage(language),
    /** The system's. */
    getLocale: (): string => facts.locale,
  };
}
