import type { LoginController } from "@/main/account/LoginController";
import type { EventCenter } from "@/main/lib/shellEvents";

type Needs = { readonly account: Pick<LoginController, "corpId" | "vid">; readonly events: EventCenter };

/** Also when another member, or another company, takes the place of the last one without a sign-out. */
export function onMemberLeft({ account, events }: Needs, end: () => void): void {
  const memberNow = (): string => (account.corpId && account.vid ? `${account.corpId}/${account.vid}` : "");
  let member = memberNow();
  events.on("loginOut", end);
  events.on("update_cookie", () => {
    const now = memberNow();
    if (member !== "" && member !== now) end();
    member = now;
  });
}
