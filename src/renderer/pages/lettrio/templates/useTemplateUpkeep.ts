import type { DocTemplate } from "@/common/contract/documentServices";
import { templateUpkeep, type TemplatePlatform } from "@/common/packageFacts";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import { LettrioTplType } from "@/renderer/items/DriveConstants";
import UpdateDialog from "@/renderer/pages/lettrio/templates/UpdateDialog.vue";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useRefusalNote } from "@/renderer/platform/useFailureNote";

/** The server's numbers; 0 would be for all. */
const platformCodes: Readonly<Record<TemplatePlatform, number>> = { pc: 1, mobile: 2 };

/** Replaces the templates of all companies by those that lie, as JSON, in a folder of the maker's drive. */
export function useTemplateUpkeep() {
  const { invoke, Logic } = usePlatform();
  const { invokeForbidCancelWhenRouteChange: ask } = invoke;
  const { openDialog } = useDialogs();
  const messages = useMessages();
  const tellRefusal = useRefusalNote();
  const logger = new Logger("renderer/pages/lettrio/useTemplateUpkeep");

  const confirm = async (title: string, message: string): Promise<boolean> =>
    (await messages.confirm({ title, message, isDangerous: true })) === "confirm";

  /** Says itself what is wrong with them; then there are none. */
  async function readSourceData(kind: number, platform: TemplatePlatform): Promise<readonly DocTemplate[]> {
    try {
      const folder = await Logic.getLocalPath(templateUpkeep.folders[platform]);
      const file = kind === LettrioTplType.form ? "formtplData.json" : "sourceData.json";
      const { code, msg, body } = (await ask("DocManager.getSourceData", `${folder}/${file}`)) ?? { code: -1, msg: "", body: "" };
      if (code !== 0) throw new Error(msg);
      return readTemplates(body).filter(({ type }) => type - 1 === kind);
    } catch (error) {
      logger.error("readSourceData err:", error);
      const desc = (error as Error).message || "数据读取出错";
      await messages.alert({ title: "获取sourceData出错", message: desc });
      return [];
    }
  }

  async function add(templates: readonly DocTemplate[], platform: TemplatePlatform): Promise<void> {
    for (const template of templates) await ask("DocManager.addTmlByTml", { ...template, platform: platformCodes[platform] });
  }

  async function removeAll(): Promise<void> {
    if (!(await confirm("删除全部模版", "确认删除全部公共模板? (请勿误删)"))) return;
    const { tpl_info_all: all = [] } = (await ask("DocManager.getAllTmlList")) ?? {};
    for (const { tpl_id: id } of all) await ask("DocManager.deleteTml", id);
  }

  async function replace(template: DocTemplate): Promise<void> {
    const source = await readSourceData(template.type - 1, "pc");
    const successor = source.find((one) => one.tpl_name === template.tpl_name && one.tpl_lang === template.tpl_lang);
    if (!successor || !(await confirm("更新当前公共模板", "确认更新当前公共模板?"))) return;
    await add([successor], "pc");
    await ask("DocManager.deleteTml", template.tpl_id); // only now: a failure before must not leave none
  }

  const chooseAndAdd = (kind: number): unknown =>
    openDialog(UpdateDialog, {
      async confirm(platform, languages) {
        const source = await readSourceData(kind, platform);
        await add(
          source.filter(({ tpl_lang }) => languages.includes(tpl_lang)),
          platform,
        ).catch(tellRefusal);
      },
    });

  return {
    isMaintainer: (): boolean => templateUpkeep.members.includes(Logic.getCorpInfo().vid),
    /** For a template, or for the empty one of a kind. */
    update: async (kind: number, template?: DocTemplate): Promise<void> => {
      try {
        if (kind === LettrioTplType.custom) await removeAll();
        else if (template) await replace(template);
        else chooseAndAdd(kind);
      } catch (error) {
        logger.error("update err:", error);
        tellRefusal(error);
      }
    },
  };
}

function readTemplates(body: string): readonly DocTemplate[] {
  if (body === "") return [];
  let list: unknown;
  try {
    list = JSON.parse(body);
  } catch {
    // told below
  }
  if (!Array.isArray(list)) throw new Error("sourceData.json 解析出错");
  return list as readonly DocTemplate[];
}
