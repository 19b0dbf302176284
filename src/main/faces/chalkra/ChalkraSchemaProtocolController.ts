/*
 * Turns links and direct calls into messages for the page of the boards. openURL picks a command
 * by the path, pass checks the type in the query, and run waits for a signed-in member, opens the
 * main window and sends the message. Callers get no result: refused links and failed commands end
 * in the log.
 */
import type { WindowMessage } from "@/common/constants/windowMessages";
import { Logger } from "@/common/logsink";
import type { SchemeUrl } from "@/common/schemeUrl";
import type { ChalkraWindowController } from "@/main/faces/chalkra/ChalkraWindowController";
import type { Shell } from "@/main/shell/index";
import { MemberWish } from "@/main/windows/MemberWish";

type Query = SchemeUrl["query"];
type Command = Extract<WindowMessage, ["open_blackboard" | "open_blackboard_main" | "open_tasklist", ...unknown[]]>;

/** The commands of links to boards. Their page knows the way: here they only reach it, whatever has to be there first. */
export class ChalkraSchemaProtocolController {
  private readonly log = new Logger("ChalkraSchemaProtocolController");
  private readonly wish: MemberWish;

  constructor(
    private readonly shell: Shell,
    private readonly windows: ChalkraWindowController,
  ) {
    this.wish = new MemberWish(shell);
  }

  openURL({ pathname, query }: SchemeUrl): void {
    switch (pathname) {
      case "/locationblackboard":
        return this.pass(query, 7, "open_blackboard");
      case "/locationpost":
        // The type stands after the spread, so it replaces whatever type the link carries.
        return this.pass({ ...query, type: "2" }, 7, "open_blackboard");
      case "/opentasklist":
        return this.pass(query, 2, "open_tasklist");
      case "/openmain":
        return this.openMain(query);
      default:
        return this.log.error(`_callOpenUrl, url.pathname[${pathname}] not support`);
    }
  }

  openMain(query: Query): void {
    // run returns at once, so the report below goes out whether or not the window opens.
    this.run(["open_blackboard_main", query]);
    const { account, invoke } = this.shell;
    const method = account.hasLogined ? "ReportManager.oss" : "ReportManager.ossNoAuth";
    const CropID = account.hasLogined ? account.corpId : "";
    invoke(method, { itemname: "bb_halyx_start", CropID }, { biz: "new_report" }).catch(() => {}); // logged by the client
  }

  private pass(query: Query, types: number, channel: "open_blackboard" | "open_tasklist"): void {
    const { type } = query;
    // The type must lie above 0 and not beyond the given limit: "3" passes for a blackboard with
    // its limit of 7 but not for a task list with 2. A missing type becomes NaN, fails both
    // comparisons and is refused.
    if (Number(type) > 0 && Number(type) <= types) this.run([channel, query]);
    else this.log.error(`${channel}, type=${type} is not support`);
  }

  /** Nobody waits for a command; what it comes to is logged. */
  private run(command: Command): void {
    this.wish
      .whenSignedIn(async () => {
        // The window must exist before the message is sent, since tellMainWindow drops messages
        // while there is none.
        await this.windows.openMainWindow();
        this.windows.tellMainWindow(...command);
      })
      .catch((error: unknown) => this.log.error("a command has failed", error));
  }
}
