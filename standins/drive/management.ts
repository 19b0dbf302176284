/*
 * Answers requests about settings, activation, the console, contacts and phone numbers from the
 * state of one company. Binding a number takes two requests that share `phoneCodes`: the first
 * stores a code under the number, the second must bring that code back. Binding also looks beyond
 * this company, since one account can have a member in several worlds, joined by the same `uinOf`.
 */
import { Vorlix_ActiveFunc as ActiveFunc, Vorlix_ContactUsFunc as ContactFunc } from "@/common/wire/directory";
import { DriveResult } from "@/common/wire/results";
import { randomBytes, randomInt } from "node:crypto";
import { Refusal } from "../company/company";
import { uinOf } from "../company/directory";
import type { World } from "../world";
import { byFunc, memberEndpoint, openEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood } from "./form";

const member = { corp_id: "id", vid: "id" } as const;

/** What members ask of the company's administration. */
export function managementEndpoints(world: World): Endpoints {
  const { company, directory, phoneCodes } = world;
  return {
    "disk/getsetting": memberEndpoint({ corpid: "id", vid: "id" }, () => ({
      disk_open: company.settings.isDriveOpen,
      staff_space: true,
      personal_space: true,
      max_personal_capacity: 100,
      corp_capacity: 51_200,
      halyx_active: true,
      file_share_ban: !company.settings.canShareFiles,
      file_share_external: company.settings.canShareOutside,
      max_personal_capacity_size_type: 0,
      cur_corp_capacity: 0,
    })),

    "disk/active": memberEndpoint({ func: "number", corpid: "id", vid: "id", name: "text" }, ({ func, name }, by) =>
      byFunc(func, {
        [ActiveFunc.kGetProfileInfo]: () => ({ name: by.name }),
        [ActiveFunc.kActiveHalyx]: () => {
          // An absent or empty name spreads nothing, so the member keeps the present one.
          directory.changeMember(by.vid, { isInvited: false, ...(name && { name }) });
          return { name: by.name };
        },
      }),
    ),

    "disk/gettoken": memberEndpoint({ ...member, from: "number" }, (_fields, by) => {
      if (!company.isAdministrator(by)) throw new Refusal(notUnderstood, "only administrators sign in to the console");
      return { st: randomBytes(16).toString("hex") };
    }),

    "disk/contactus": memberEndpoint({ ...member, func: "number" }, ({ func }) =>
      byFunc(func, {
        [ContactFunc.kContactUsAdmin]: () => {
          const id = company.id + 1n;
          return { room_name: "Nimbra", room_id: id, str_room_id: String(id), is_first_time: false };
        },
        [ContactFunc.kContactUsMember]: () => ({ feedback_url: `${world.origin}/disk/feedback` }),
      }),
    ),

    // Asked for while nobody is signed in yet.
    "disk/smscode": openEndpoint({ phone: "text", country_code: "text", type: "number" }, ({ phone = "" }) => {
      // A request without a phone counts as "" and is refused here too.
      if (!/^\d{5,15}$/.test(phone)) throw new Refusal(DriveResult.wrongPhone, "no mobile number");
      // The upper bound is exclusive, so the code runs from 100000 to 999999 and has six digits
      // without padding.
      const code = String(randomInt(100_000, 1_000_000));
      // Asking again for the same number replaces the earlier code.
      phoneCodes.set(phone, code);
      return { body: { code } };
    }),

    "disk/bindmobile": memberEndpoint({ phone: "text", country_code: "text", code: "text" }, ({ phone = "", code }, by) => {
      // For a number that was sent no code `get` gives undefined, which a request without a code
      // would equal; hence the first test.
      if (code === undefined || phoneCodes.get(phone) !== code)
        throw new Refusal(DriveResult.wrongPhoneCode, "not the code sent");
      const people = world.worlds.flatMap((one) => one.company.members);
      // The account's own members may have the number already, here or in another company; only a
      // different `uinOf` makes it taken.
      if (people.some((one) => one.mobile === phone && uinOf(one) !== uinOf(by)))
        throw new Refusal(DriveResult.phoneTaken, "the number belongs to another account");
      // Spent only after both checks, so a code works once, yet a refusal leaves it in place for
      // another try.
      phoneCodes.delete(phone);
      // Each member has to be changed through the directory of its own world, not through the
      // `directory` taken above.
      for (const {
        directory: own,
        company: { members },
      } of world.worlds)
        for (const one of members.filter((member) => uinOf(member) === uinOf(by))) own.changeMember(one.vid, { mobile: phone });
      return {};
    }),

    "disk/checkauth": memberEndpoint(member, (_fields, by) => ({
      is_manager: Number(company.isAdministrator(by)),
      is_diskcorp: company.settings.keepsDirectory,
      is_partner: false,
      is_sub_admin: 0,
    })),
  };
}
