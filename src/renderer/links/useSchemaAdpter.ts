import { getCurrentInstance, type App, type InjectionKey } from "vue";
import type { AdvertFace } from "@/common/store/modules/advert";
import { parseCustomUrl } from "@/renderer/links/parseCustomUrl";
import { toJson } from "@/renderer/links/toJson";

/** Where the links of a page act. The entries of the main window and of the documents' pages provide it. */
export type LinkPlace = { readonly face: AdvertFace; readonly isMainWindow: boolean };
export const linkPlaceKey: InjectionKey<LinkPlace> = Symbol("linkPlace");

/** Of pages that say nothing. */
export const smallDriveWindow: LinkPlace = { face: "nimbra", isMainWindow: false };

/** Follows the links of servers and colleagues. What goes wrong the member is told; nothing here rejects. */
export type SchemaAdpter = {
  readonly renderUrlSchemaAdpter: {
    /** A command of a notice, "AdUrlAdpter://<target>?<query>", of the face that shows it. */
    readonly handle: (url: unknown, app: AdvertFace) => Promise<void>;
  };
  readonly schemaAdpterUtils: {
    readonly toJson: typeof toJson;
    readonly parseCustomUrl: typeof parseCustomUrl;
    /** Opens any address the right way. With "lettrio" it is a document, whatever it looks like. */
    readonly handleLink: (url: string, mode?: "" | "lettrio") => Promise<void>;
    /** Opens a web page in a window of ours. */
    readonly handleInnerLink: (url: string) => Promise<void>;
    /** Has the system open it. */
    readonly handleOpenDefaultBrowser: (url: string) => Promise<void>;
  };
};

/** Also for code outside of components. It is loaded with the first link: most windows never see one. */
export function schemaAdpterOf(app: App): SchemaAdpter {
  const load = async (): Promise<SchemaAdpter> => (await import("@/renderer/links/createSchemaAdpter")).createSchemaAdpter(app);
  return {
    renderUrlSchemaAdpter: { handle: async (...args) => (await load()).renderUrlSchemaAdpter.handle(...args) },
    schemaAdpterUtils: {
      toJson,
      parseCustomUrl,
      handleLink: async (...args) => (await load()).schemaAdpterUtils.handleLink(...args),
      handleInnerLink: async (...args) => (await load()).schemaAdpterUtils.handleInnerLink(...args),
      handleOpenDefaultBrowser: async (...args) => (await load()).schemaAdpterUtils.handleOpenDefaultBrowser(...args),
    },
  };
}

export function useSchemaAdpter(): SchemaAdpter {
  const component = getCurrentInstance();
  if (!component) throw new Error("only the setup of a component knows its page");
  return schemaAdpterOf(component.appContext.app);
}
