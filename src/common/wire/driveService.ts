/** Earlier names of numbers that stand in the modules beside this one; it goes when nobody uses them any more. */
export { Vorlix_HomeFunc as HomeFunc } from "./account";
export {
  Nimbra_FromType as FromType,
  Nimbra_ProductType as ProductType,
  outOfSession,
  sessionCookies,
  Vorlix_LogoutFunc as LogoutFunc,
} from "./session";
export { Vldiskfilecomm_AuthType as AuthType, Vorlix_SpaceMgrFunc as SpaceMgrFunc } from "./spaces";

export const SpaceType = { unset: 0, normal: 1, personal: 2, trash: 3, document: 5, sharedDocument: 6 } as const;
