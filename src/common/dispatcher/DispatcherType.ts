import type { SchemeUrl } from "@/common/schemeUrl";

/** Names of the actions that the shell hands to its faces. The odd spelling is the one that callers use. */
export const DispatcherType = {
  MAIN_LAUNCHSCHEMA: "main_launchschema",
  MAIN_RUNNINGSCHEMAE: "main_runningschema",
  MAIN_LETTRIO_OPENURL: "main_lettrio_openurl",
  MAIN_NIMBRA_OPENURL: "main_nimbra_openurl",
  MAIN_CHALKRA_OPENURL: "main_chalkra_openurl",
  MAIN_LETTRIO_OPENMAIN: "main_lettrio_openmain",
  MAIN_NIMBRA_OPENMAIN: "main_nimbra_openmain",
  MAIN_CHALKRA_OPENMAIN: "main_chalkra_openmain",
  MAIN_FORM_OPENURL: "main_form_openurl",
} as const;

type OpenUrl = { readonly url: SchemeUrl; readonly isFirstLaunch: false; readonly isFromPipe: true };
type FromHalyx = "machalyx" | "winhalyx";
/** Milliseconds since the epoch. */
type Launched = { readonly isFirstLaunch: false; readonly schemeStartTime: number };

type ActionData = {
  readonly MAIN_LAUNCHSCHEMA: { readonly schemeUrl: SchemeUrl };
  readonly MAIN_RUNNINGSCHEMAE: { readonly schemeUrl: SchemeUrl; readonly schemeUrlString: string };
  readonly MAIN_LETTRIO_OPENURL: OpenUrl;
  readonly MAIN_NIMBRA_OPENURL: { readonly url: SchemeUrl };
  readonly MAIN_CHALKRA_OPENURL: OpenUrl;
  readonly MAIN_LETTRIO_OPENMAIN: Launched & { readonly from: FromHalyx };
  readonly MAIN_NIMBRA_OPENMAIN: { readonly from: FromHalyx | "tray" };
  readonly MAIN_CHALKRA_OPENMAIN: Launched & { readonly params: SchemeUrl["query"] };
  readonly MAIN_FORM_OPENURL: OpenUrl;
};

export type Action = {
  [Name in keyof ActionData]: { readonly action: (typeof DispatcherType)[Name]; readonly data: ActionData[Name] };
}[keyof ActionData];
