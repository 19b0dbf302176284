/*
 * Builds the table of handlers for the client's own calls about online documents. `memberEndpoint`
 * hands each handler the declared fields and the calling member, and `byFunc` picks the branch
 * where one address serves several functions. Handlers that touch an existing document go through
 * `findDocument` first, so its refusals come before anything is read or changed. An import is
 * started by one call and then followed by others, with the task id as the only link between them.
 * Lasting state sits in the objects of `world`, none in this table.
 */
import type { DocSetting } from "@/common/contract/documentServices";
import { documentAddressOf, documentsPath, isOfFirstGeneration } from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { Refusal, type Member } from "../company/company";
import { firstDocSetting } from "../company/oldDocuments";
import type { Entry } from "../company/space";
import { byFunc, memberEndpoint, type Endpoints } from "../drive/endpoint";
import { notUnderstood } from "../drive/form";
import { documentUrlOf, shareUrlOf } from "../drive/records";
import { written } from "../languages";
import type { World } from "../world";
import { importFailed } from "./DocumentImports";
import { findDocument } from "./findDocument";

const by = { vid: "id", corp_id: "id" } as const;
/**
 * One list of fields serves both doc/info and doc/mgr, whose functions each use only some of them;
 * the handlers replace absent texts with "".
 */
const docFields = { ...by, func: "number", doc_id: "text", share_code: "text", setting: "text" } as const;
const importFields = {
  ...by,
  func: "number",
  /** The file in Base64. */
  data: "text",
  filename: "text",
  space_id: "text",
  father_id: "text",
  docid: "text",
  taskid: "text",
} as const;

/**
 * The wordings stand in the order simplified Chinese, traditional Chinese, English, and are picked
 * by the language of the call.
 */
const copyMark = written("-副本", "-副本", " - copy");
const cancelled = written("导入已取消", "匯入已取消", "The import was cancelled");
const damaged = written("文件已损坏", "檔案已損毀", "The file is damaged");

/**
 * What the client asks of online documents; their own pages ask elsewhere. Besides `vid` and `corp_id`:
 *
 * | address | sent | reply |
 * | --- | --- | --- |
 * | doc/login | `kind` "scrivo" or "hx" | `scrivo_vid scrivo_corpid scrivo_sid scrivo_skey old_sid old_skey` |
 * | doc/info | `func` 1 `doc_id share_code` | `setting` of a document of the first generation, and what the company allows |
 * | | `func` 2 `share_code` (or a document's id) | `share_url share_code` |
 * | doc/mgr | `func` 1 `doc_id setting`, 2 `doc_id` | nothing; `share_url share_code` |
 * | doc/copy | `doc_id share_code` | `new_doc_id doc_url` |
 * | doc/getconfig | `language` "zh", "zh_HK", "en" | `banner form` |
 * | disk/importdoc | `func` 1 `data filename space_id father_id` | `docid taskid` |
 * | | `func` 2, the same without `data`, `docid taskid` | `status` 1 it runs, 0 it is done, 2 it has failed with `errmsg` |
 * | disk/cancelimport | `cancel_tasks[{docid, taskid}]` | `return_codes[{docid, taskid, status}]`, `status` 0: it runs no longer |
 */
export function documentEndpoints(world: World): Endpoints {
  const { company, files, documentSessions: sessions, documentImports: imports } = world;
  const describeLink = (entry: Entry): object => ({
    share_url: shareUrlOf(world, entry),
    share_code: company.shareCodeOf(entry),
  });
  // Takes a share code or a document's id: what is not known as a code is tried as an id. Even a
  // valid code only leads to the id, and `findDocument` still decides whether this member gets the
  // entry.
  const ofCode = (member: Member, code: string): Entry =>
    findDocument(company, member, company.entryOfCode(code)?.facts.docId ?? code).entry;

  return {
    "doc/login": memberEndpoint({ ...by, kind: "text" }, (_fields, member) => ({
      scrivo_vid: member.vid,
      scrivo_corpid: company.id,
      ...sessions.start(member),
    })),

    "doc/info": memberEndpoint(docFields, ({ func, doc_id: id = "", share_code: code = "" }, member) =>
      byFunc(func, {
        1: () => {
          // The result is dropped; the call is here for what it throws, so that settings are not
          // told to someone who may not open the document.
          findDocument(company, member, id);
          return {
            setting: company.docSettings.get(id) ?? firstDocSetting,
            manager_allow_diff_corp_access: company.settings.canShareOutside,
            manager_allow_diff_corp_access_day: company.settings.outsideLinkDays,
            manager_show_water_mark: company.settings.forcesWatermark,
            manager_allow_diff_corp_default_auth: 0,
          };
        },
        2: () => describeLink(ofCode(member, code)),
      }),
    ),

    "doc/mgr": memberEndpoint(docFields, ({ func, doc_id: id = "", setting = "" }, member) =>
      byFunc(func, {
        1: () => {
          // `findDocument` runs first, so its own refusal comes before this one. Then both
          // conditions must hold: the right to manage, and a document of the first generation.
          if (findDocument(company, member, id).right !== AuthType.kManage || !isOfFirstGeneration(id))
            throw new Refusal(DriveResult.notAllowed, "only its owner lets others into a document of the first generation");
          // `readSetting` throws before `set` is reached, so a setting that can't be read leaves
          // the stored one as it was. A good one replaces the old one whole.
          company.docSettings.set(id, readSetting(setting));
          return {};
        },
        2: () => describeLink(findDocument(company, member, id).entry),
      }),
    ),

    "doc/copy": memberEndpoint({ ...by, doc_id: "text", share_code: "text" }, ({ doc_id: id = "" }, member, language) => {
      const { entry } = findDocument(company, member, id);
      // The copy goes to the member's own space, not beside the original, so no right to write
      // there is needed. In English, "Plan" becomes "Plan - copy".
      const list = company.ownSpace(member, SpaceType.spaceDocCreate).id;
      const copy = files.create(
        member,
        { spaceId: list, folderId: list },
        entry.facts.name + copyMark[language],
        entry.facts.kind,
      );
      // Only the present text is carried over. It is written separately because `create` is given
      // just the name, the place and the kind.
      company.texts.write(copy.facts.docId, company.texts.read(id).text);
      return { new_doc_id: copy.facts.docId, doc_url: documentUrlOf(world, copy) };
    }),

    "doc/getconfig": memberEndpoint({ ...by, language: "text" }, ({ language = "zh" }) => {
      // `language` is the field that was sent, with "zh" for none, not the language
      // `memberEndpoint` passes along. In the banner below, the company's own settings are spread
      // last and so win over the defaults.
      const { documentsBanner: banner, offersForms } = company.settings;
      // These addresses come back as requests to `drawBanner`, which writes words for the side
      // "left" and draws the same small picture for "right" and "form".
      const picture = (side: string): string => `${world.origin}${documentsPath}/banner?side=${side}&language=${language}`;
      const address = documentAddressOf(world.origin, { page: "newForm", extraData: "{}", options: { from: "lettrioApp" } });
      const pictures = { left_img: picture("left"), right_img: picture("right") };
      return {
        banner: { bg_color: "#e8f0ff", type: 1, jump_url: address, ...pictures, ...banner },
        form: {
          open: offersForms,
          icon: picture("form"),
          jump_url: address,
          title: { en: "Forms", zh_HK: "收集表" }[language] ?? "收集表",
          type: 1,
        },
      };
    }),

    "disk/importdoc": memberEndpoint(importFields, (fields, member, language) => {
      const { func, data = "", filename = "", taskid = "" } = fields;
      return byFunc(func, {
        1: () => {
          const target = { spaceId: fields.space_id ?? "", folderId: fields.father_id ?? "" };
          // Checked before the start so that a refusal answers this very call. Inside the timer of
          // the import it would only surface later, as a failed status.
          company.placeFor(member, target.spaceId, target.folderId);
          return imports.start(company, files, member, filename, Buffer.from(data, "base64"), target);
        },
        2: () => {
          const one = imports.find(taskid);
          // A cancelled task has been deleted, so not finding it reads as failed with the reason
          // "cancelled". A task that is found with status 2 is reported as damaged; one still
          // running gives 1 and an empty `errmsg`. An id that never existed looks cancelled too.
          const { status } = one ?? { status: importFailed };
          const reason = one ? damaged : cancelled;
          return { status, errmsg: status === importFailed ? reason[language] : "" };
        },
      });
    }),

    "disk/cancelimport": memberEndpoint({ ...by, cancel_tasks: "list" }, ({ cancel_tasks: tasks }) => ({
      return_codes: tasks.map((text) => {
        // Each item of the list is itself JSON text. The task id alone decides; `docid` is only
        // sent back. A task that has already ended, or is unknown, gives status 1.
        const { docid, taskid } = JSON.parse(text) as { readonly docid: string; readonly taskid: string };
        return { docid, taskid, status: imports.cancel(taskid) ? 0 : 1 };
      }),
    })),
  };
}

/**
 * Keeps just the names that `firstDocSetting` has: extra ones are dropped, and a missing one
 * becomes undefined instead of taking its default. The copying stands inside the `try` as well,
 * because the text "null" parses without error and fails only when its names are read.
 */
function readSetting(text: string): DocSetting {
  try {
    const setting = JSON.parse(text) as DocSetting;
    return Object.fromEntries(
      Object.keys(firstDocSetting).map((name) => [name, setting[name as keyof DocSetting]]),
    ) as unknown as DocSetting;
  } catch (error) {
    throw new Refusal(notUnderstood, `"setting" is not the dialog's: ${String(error)}`);
  }
}
