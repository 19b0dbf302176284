import { Nimbra_FromType as FromType, outOfSession } from "@/common/wire/session";
import { Refusal, type Member } from "../company/company";
import { uinOf } from "../company/directory";
import { worldOf, type World } from "../world";
import { openEndpoint, type Endpoint } from "./endpoint";
import { notUnderstood, type Fields } from "./form";
import { cookiesOf, type Session } from "./sessions";

const loginFields = {
  product: "number",
  from: "number",
  vid: "id",
  st: "text",
  code: "text",
  appid: "text",
  corpid: "id",
  pwd: "text",
  redirect_url: "text",
  platform: "text",
  token: "text",
  need_pwd: "flag",
} as const;

const logoutFields = { func: "number", corpid: "id", vid: "id", pwd: "text", redirect_url: "text" } as const;

export function signInEndpoints(world: World): Record<string, Endpoint> {
  const { codes, sessions, worlds } = world;
  function findMember(fields: Fields<typeof loginFields>, session: Session | undefined): Member {
    switch (fields.from) {
      case FromType.kHalyxPc: {
        const vid = codes.take(fields.code ?? "");
        const member = vid === undefined ? undefined : worldOf(world, vid)?.company.member(vid);
        if (!member) throw new Refusal(notUnderstood, "the sign-in code is unknown, used or too old");
        return member;
      }
      case FromType.kPwd: {
        const member = sessions.memberOfToken(fields.pwd ?? "");
        if (!member || member.vid !== fields.vid) throw new Refusal(outOfSession, "the token is not valid for this member");
        return member;
      }
      case FromType.kSid: {
        if (!session) throw new Refusal(outOfSession, "no current session to sign in with");
        const chosen = worlds.find(({ company }) => company.id === fields.corpid)?.company;
        const member = chosen?.members.find((one) => uinOf(one) === uinOf(session.member));
        if (!member) throw new Refusal(notUnderstood, "the account has no member in that company");
        return member;
      }
      default:
        throw new Refusal(notUnderstood, `no way to sign in: from ${fields.from}`);
    }
  }

  return {
    "disk/login": openEndpoint(loginFields, (fields, current) => {
      const member = findMember(fields, current);
      const session = sessions.start(member);
      const corpid = worldOf(world, member.vid)?.company.id;
      const body = {
        uin: member.vid,
        vluin: uinOf(member),
        vid: member.vid,
        corpid,
        corp_id: corpid,
        sid: session.sid,
        skey: session.skey,
        ticket_key: session.dataTicket,
        hxticket: session.hostTicket,
        ...(fields.need_pwd ? { pwd: sessions.giveToken(member) } : {}),
        is_personal_corp: worldOf(world, member.vid)?.company.settings.isPersonal ?? false,
      };
      return { body, cookies: cookiesOf(session) };
    }),

    // Open to a session that has run out: nobody should have to sign in to sign out.
    "disk/logout": openEndpoint(logoutFields, ({ pwd }, session) => {
      if (pwd) sessions.forgetToken(pwd);
      if (session) session.untilMs = 0;
      return { body: {} };
    }),
  };
}
