import { Vldiskfilecomm_EntryType as EntryType, Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { Vorlix_ShareFunc as Func } from "@/common/wire/fileServices";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes } from "@/common/wire/spaces";
import { accessOf } from "../company/accessChanges";
import { Refusal, type Member } from "../company/company";
import { nowS, type Entry, type Operation } from "../company/space";
import { findDocument } from "../documents/findDocument";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { avatarUrl, describeFile, documentUrlOf, shareUrlOf } from "./records";

const shareFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  share_code: "text",
  doc_id: "text",
  space_id: "text",
  father_id: "text",
  file_id: "text",
  auth: "number",
  file_ids: "list",
  doc_ids: "list",
} as const;

/**
 * `disk/share`: links to files and online documents. Besides `func`, `vid` and `corp_id`, with `Vorlix_ShareFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetDocInfo | `share_code` | `doc_id doc_title doc_url`; -9042 when it has been deleted |
 * | kAddToDrive | `share_code doc_id space_id father_id` | `file`, a `Vorlix_FileInfo`; -9042 when it has been deleted |
 * | kChangeLinkAuth | `file_id auth` | `share_auth`: what colleagues may do who have the link |
 * | kGetDownloadRecord | `file_id` | `down_list{items[{id, down_avatar, down_nick, down_corp_id, down_type, down_time}]}` |
 * | kGetShareUrls | `file_ids` or `doc_ids` | `share_urls[{file_id, doc_id, share_url, share_code, share_auth, form_desc}]`, in the order asked |
 *
 * `share_auth` has `enable_corp_internal internal_auth enable_corp_external external_auth`. What the member may not share is
 * left out of `share_urls`; when nothing is left, the answer is -28010.
 */
export function shareEndpoints(world: World): Endpoints {
  const { company, files, access } = world;

  /** Who has the link needs no other right, while it is open to colleagues. */
  const shared = (member: Member, code = "", docId = ""): Entry => {
    const entry = company.entryOfCode(code);
    if (!entry || entry.deletion || (docId && entry.facts.docId !== docId))
      throw new Refusal(DriveResult.documentDeleted, "what was shared has been deleted");
    if (!company.sees(member, entry) && !accessOf(entry).link.enable_corp_internal)
      throw new Refusal(DriveResult.notAllowed, "the link is closed");
    return entry;
  };

  return {
    "disk/share": memberEndpoint(shareFields, (fields, member) =>
      byFunc(fields.func, {
        [Func.kGetDocInfo]: () => {
          const entry = shared(member, fields.share_code);
          return { doc_id: entry.facts.docId, doc_title: entry.facts.name, doc_url: documentUrlOf(world, entry) };
        },
        [Func.kAddToDrive]: () => {
          const entry = shared(member, fields.share_code, fields.doc_id);
          const target = { spaceId: fields.space_id ?? "", folderId: fields.father_id ?? "" };
          entry.saves.push({ by: member.vid, atS: nowS() });
          return { file: describeFile(world, member, files.link(member, entry, target)) };
        },
        [Func.kChangeLinkAuth]: () => {
          const entry = company.entryFor(member, fields.file_id ?? "");
          const before = accessOf(entry);
          const link = { ...before.link, enable_corp_internal: true, internal_auth: fields.auth ?? 0 };
          access.save(member, entry, { ...before, link });
          return { share_auth: accessOf(entry).link };
        },
        [Func.kGetDownloadRecord]: () => {
          const entry = company.entryFor(member, fields.file_id ?? "", codes.kOperation_SpaceObjShare);
          const downloads = entry.log.filter(({ kind }) => kind === OpType.kOpDownload);
          const describe =
            (isSaved: boolean) =>
            ({ by: vid, atS }: Pick<Operation, "by" | "atS">): object => {
              const by = company.member(vid);
              return {
                id: vid,
                down_avatar: by ? avatarUrl(world.origin, by) : "",
                down_nick: company.nameOf(vid),
                down_corp_id: company.id,
                down_type: isSaved,
                down_time: atS,
              };
            };
          const items = [...downloads.map(describe(false)), ...entry.saves.map(describe(true))];
          return { down_list: { items } };
        },
        [Func.kGetShareUrls]: () => {
          const asked = [
            ...fields.file_ids.map((id) => company.entry(id)),
            ...fields.doc_ids.map((id) =>
              company.holdersOf(id).length > 0 ? findDocument(company, member, id).entry : undefined,
            ),
          ];
          // Whoever reads a document may pass its link on: it opens no more than it is set to.
          const mayShare = (entry: Entry): boolean =>
            entry.facts.docId ? true : company.sees(member, entry) && company.may(member, entry, codes.kOperation_SpaceObjShare);
          const entries = asked.filter((entry): entry is Entry => entry !== undefined && mayShare(entry));
          if (entries.length === 0) throw new Refusal(DriveResult.notAllowed, "nothing that the member may share");
          return {
            share_urls: entries.map((entry) => ({
              file_id: entry.id,
              doc_id: entry.facts.docId,
              share_url: shareUrlOf(world, entry),
              share_code: company.shareCodeOf(entry),
              share_auth: accessOf(entry).link,
              form_desc:
                entry.facts.kind === EntryType.kEntryCollectTable ? `${company.nameOf(entry.facts.creator)}邀请你填写` : "",
            })),
          };
        },
      }),
    ),
  };
}
