/*
 * Reads a configuration list from the server, and answers an empty one when there is no reply or
 * the request fails.
 */
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { RestManager } from "@/node/service/rest/RestManager";

/** The test servers to which developers can lead their requests. */
export class TollanManager implements ServiceOf<"TollanManager"> {
  private readonly log = new Logger("node/service/TollanManager");

  constructor(private readonly rest: Pick<RestManager, "get">) {}

  async getTollanConfigList(): Promise<unknown> {
    try {
      // The await must stay inside the try: a bare returned promise would reject past the catch.
      return (await this.rest.get("/tollan/config/json")) ?? [];
    } catch (error) {
      this.log.error("getTollanConfigList fail", error);
      return [];
    }
  }
}
