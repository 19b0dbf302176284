/*
 * Renames and deletes rows in the picker through the actions that the pin mode lends. `askName`
 * marks a row as being named, `rename` sends the new name, and `remove` asks before it deletes. In
 * both cases the picker's rows change after the server has agreed, so a failure has nothing to put
 * back.
 */
import { shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import { useLostEdits } from "@/renderer/files/folder/useLostEdits";
import type { Picker } from "@/renderer/files/picker/createPicker";
import type { PinMode } from "@/renderer/files/picker/pinMode";
import { useI18n } from "@/renderer/i18n/i18n";
import { isAllLettrioDoc, isAllLettrioExcel, isDir, isPollaro, isShortcut } from "@/renderer/items/fileItemRules";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

/**
 * The word that fills `{x}` in the deletion question: a folder gives the title "删除 文件夹". A file of
 * no listed kind gets no word.
 */
const kindOf = (file: UIFileItem): string => {
  if (isAllLettrioDoc(file)) return "文档";
  if (isAllLettrioExcel(file)) return "表格";
  if (isPollaro(file)) return "收集表";
  return isDir(file) ? "文件夹" : "";
};

/** Names and deletes what the picker lists. */
export function usePickerEdits(picker: Picker, report: (itemname: string, file: UIFileItem) => void) {
  const { Api, Logic } = usePlatform();
  const { translate } = useI18n();
  const confirmDeletion = useLostEdits();
  const tellFailure = useFailureNote();
  const logger = new Logger("usePickerEdits");

  /** Its name is being typed. */
  const renamed = shallowRef<UIFileItem>();
  // A row belongs to the directory it was listed in, so its naming ends when the picker goes
  // elsewhere.
  watch(picker.directory, () => (renamed.value = undefined));

  async function askName(file: UIFileItem): Promise<void> {
    await picker.readAll(); // the name must be free in the whole folder
    renamed.value = file;
  }

  /** Answers whether the box is done with. */
  async function rename({ actions }: PinMode, file: UIFileItem, name: string): Promise<boolean> {
    try {
      // A locked file keeps its name and nothing is reported; true still lets the box close.
      if (await actions.checkFileLockedMixinOperation(file.id)) return true;
      await actions.modifyMixinOperation({ id: file.id, new_name: name });
    } catch (error) {
      logger.error("rename err:", error);
      tellFailure(error, "重命名失败");
      return true;
    }
    picker.changeRows((row) => (row.id === file.id ? changeItem(row, { name }) : row));
    report("doc_pin_rename", file);
    // Not awaited, so the box needn't stay open for the usage count.
    void Api.oss({ itemname: "file_operate_rename/saveFileToNimbra", CropID: Logic.getCorpInfo().corpid }, { biz: "file" });
    return true;
  }

  async function remove({ actions }: PinMode, file: UIFileItem): Promise<void> {
    const kind = { x: translate(kindOf(file)) };
    const question = {
      title: translate("删除 {x}", kind),
      message: isShortcut(file)
        ? translate("确认删除此{x}快捷方式？", kind)
        : "删除后，如果文件已分享给其他人，其他人也将无法访问",
      confirmButtonText: "删除",
      size: "big",
      isDangerous: true,
    } as const;
    // A shortcut is asked about as such, while other files get the warning that those they were
    // shared with lose access too.
    if (!(await confirmDeletion(question, [file]))) return;
    try {
      if (!(await actions.deleteMixinOperation([file]))) return;
    } catch (error) {
      logger.error("delete err:", error);
      return tellFailure(error, "删除失败请重试！");
    }
    // Answering undefined drops the deleted row; the others are handed back as they are.
    picker.changeRows((row) => (row.id === file.id ? undefined : row));
    report("doc_pin_delete", file);
  }

  return { renamed, askName, rename, remove };
}
