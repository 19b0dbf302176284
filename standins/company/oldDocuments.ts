import type { DocSetting } from "@/common/contract/documentServices";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Grant } from "./rights";

/** Who may open a document of the first generation: those have their own list, and no link settings. */
export const firstDocSetting: DocSetting = {
  doc_auth: 1,
  vid_list: [],
  party_list: [],
  room_list: [],
  tag_list: [],
  external_corp: { name: "", id: 0, auth: 2 },
  allow_diff_corp_access: false,
  show_water_mark: false,
};

/** What colleagues may do, whom no place of the document lets in: all of them the same, or those who are named. */
export function grantsBySetting({ doc_auth: who, vid_list: members, party_list: departments }: DocSetting): number | Grant[] {
  const grant =
    (to: Grant["to"]) =>
    ({ id, auth }: DocSetting["vid_list"][number]): Grant => ({
      to,
      id: BigInt(id),
      right: auth === 1 ? AuthType.kEdit : AuthType.kDownload,
    });
  if (who === 1) return AuthType.kDownload;
  if (who === 2) return AuthType.kEdit;
  return who === 3 ? [...members.map(grant("member")), ...departments.map(grant("department"))] : AuthType.kNoAuth;
}
