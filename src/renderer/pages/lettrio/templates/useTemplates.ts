import { computed, shallowRef, type ComputedRef } from "vue";
import type { Calls } from "@/common/contract/calls";
import type { DocTemplate } from "@/common/contract/documentServices";
import type { Notice } from "@/common/constants/windowMessages";
import { NoticeType } from "@/common/wire/notices";
import { inTurn } from "@/renderer/files/folder/inTurn";
import { LettrioTplType } from "@/renderer/items/DriveConstants";
import { groupTemplates, type TemplateGroup } from "@/renderer/pages/lettrio/templates/groupTemplates";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useRefusalNote } from "@/renderer/platform/useFailureNote";

type Lists = Awaited<ReturnType<Calls["DocManager.getTmlList"]>>;

/** What documents can begin from, by kind, in step with the server. */
export function useTemplates() {
  const { Api, EventsCenter, invoke, Logic } = usePlatform();
  const { invokeForbidCancelWhenRouteChange: ask } = invoke;
  const tellRefusal = useRefusalNote();
  const logger = new Logger("renderer/pages/lettrio/useTemplates");
  const lists = shallowRef<Lists>();
  const hasFailed = shallowRef(false);

  const read = inTurn(async () => {
    try {
      lists.value = (await ask("DocManager.getTmlList")) ?? lists.value;
      hasFailed.value = lists.value === undefined;
    } catch (error) {
      logger.error("init1 err:", error);
      hasFailed.value = lists.value === undefined; // what was known holds
    }
  });
  const fetchTmlList = (): void => void read();

  useShellEvent(EventsCenter.receiveNotice, (_event, _spaceId, _newCount, notice) => {
    if (isOfTemplates(notice)) fetchTmlList();
  });
  useShellEvent(EventsCenter.lettrioWindowShow, fetchTmlList);

  function changeOwn(change: (template: DocTemplate) => DocTemplate | undefined): void {
    if (lists.value)
      lists.value = { ...lists.value, tpl_info_custom: lists.value.tpl_info_custom.flatMap((one) => change(one) ?? []) };
  }
  const setName = (id: string, name: string): void =>
    changeOwn((template) => (template.tpl_id === id ? { ...template, tpl_name: name } : template));

  return {
    hasFailed,
    isRead: computed(() => lists.value !== undefined),
    fetchTmlList,
    groupsOf: (kind: () => number): ComputedRef<readonly TemplateGroup[]> =>
      computed(() => {
        const { tpl_info_all: all = [], tpl_info_custom: own = [] } = lists.value ?? {};
        if (kind() !== LettrioTplType.custom) return groupTemplates(all, kind());
        return own.length > 0 ? [{ label: "", list: own }] : [];
      }),
    /** Answers whether it has that name now. Otherwise the member has been told. */
    renameTemplate: async ({ tpl_id: id, tpl_name: before }: DocTemplate, name: string): Promise<boolean> => {
      if (name === before) return true;
      setName(id, name);
      try {
        await ask("DocManager.renameTml", id, name);
        const { corpid } = Logic.getCorpInfo();
        void Api.oss({ itemname: "n_rename_custemp", corpid, channel1: "pc" }, { biz: "new_report" });
        return true;
      } catch (error) {
        setName(id, before);
        tellRefusal(error, "重命名失败");
        return false;
      }
    },
    deleteTemplate: async ({ tpl_id: id }: DocTemplate): Promise<void> => {
      try {
        if (await ask("DocManager.deleteTml", id)) changeOwn((template) => (template.tpl_id === id ? undefined : template));
      } catch (error) {
        tellRefusal(error, "删除失败");
      }
    },
  };
}

function isOfTemplates({ msg_detail }: Notice): boolean {
  try {
    return Number((JSON.parse(msg_detail) as { readonly type?: unknown }).type) === NoticeType.documentTemplatesChanged;
  } catch {
    return false;
  }
}
