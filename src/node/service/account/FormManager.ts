/*
 * Posts form requests with the signed-in member's identity added to each.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { SignIn } from "@/node/service/login/SignIn";

/** Collection forms: documents that gather answers. */
export class FormManager implements ServiceOf<"FormManager"> {
  constructor(private readonly signIn: SignIn) {}

  async getFormDetailList(query: Readonly<Record<string, unknown>>): Promise<object> {
    const { rest, identity } = this.signIn;
    // The query is spread last, so its fields replace those of the same name in identity.
    const reply = await rest.post("formcol/smartcollect_detail_list", { ...identity, ...query });
    const body = reply?.body as { readonly form_items?: unknown } | undefined;
    // Callers get the whole body or an empty array. An empty form_items list still returns the
    // body, because an empty array is truthy.
    return body?.form_items ? body : [];
  }

  /** Sends a form to a chat room of Halyx. */
  async handleCollectPush({ form_id, hx_roomid, ticket }: Parameters<ServiceOf<"FormManager">["handleCollectPush"]>[0]) {
    const { rest, identity } = this.signIn;
    await rest.post("formcol/smartcollect_push", { ...identity, func: 1, form_id, hx_roomid, ticket });
    return [];
  }
}
