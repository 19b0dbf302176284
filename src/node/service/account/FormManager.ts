import type { ServiceOf } from "@/common/contract/calls";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";

/** Collection forms: documents that gather answers. */
export class FormManager implements ServiceOf<"FormManager"> {
  constructor(
    private readonly rest: RestClient,
    private readonly account: LoginAccount,
  ) {}

  async getFormDetailList(query: Readonly<Record<string, unknown>>): Promise<object> {
    const reply = await this.rest.post("formcol/smartcollect_detail_list", { ...this.asker(), ...query });
    const body = reply?.body as { readonly form_items?: unknown } | undefined;
    return body?.form_items ? body : [];
  }

  /** Sends a form to a chat room of Halyx. */
  async handleCollectPush({ form_id, hx_roomid, ticket }: Parameters<ServiceOf<"FormManager">["handleCollectPush"]>[0]) {
    await this.rest.post("formcol/smartcollect_push", { ...this.asker(), func: 1, form_id, hx_roomid, ticket });
    return [];
  }

  private asker() {
    const { vid, corpId: corp_id } = this.account.session;
    return { vid, corp_id };
  }
}
