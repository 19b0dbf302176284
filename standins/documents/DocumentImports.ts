/*
 * Turns an uploaded file into an online document after a fixed delay, and lets callers ask about
 * the work or stop it meanwhile. `start` hands out both ids at once and sets a timer; when that
 * fires, the file is read, the entry created and its text written, and the status moves from
 * running to done or failed. `cancel` drops the task, so a later `find` returns undefined, while
 * the facts about the file stay in `files`.
 */
import { createHash } from "node:crypto";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import type { Company, Member } from "../company/company";
import type { FileChanges, Target } from "../company/fileChanges";
import { readDocument, readSheets } from "../officeFiles";

type Import = { readonly docid: string; status: number; readonly timer?: NodeJS.Timeout };

/** The plain file as it came. */
export type ImportedFile = { readonly name: string; readonly sizeBytes: number; readonly sha: string };

/**
 * These numbers go out unchanged as the `status` of disk/importdoc.
 */
const [done, running] = [0, 1];
export const importFailed = 2;
const takesMs = 2_000;

/** Local files on their way to becoming online documents. They go on when whoever has sent them is gone. */
export class DocumentImports {
  private readonly imports = new Map<string, Import>();
  private readonly files = new Map<string, ImportedFile>();

  start(company: Company, files: FileChanges, by: Member, name: string, file: Buffer, target: Target) {
    const [taskid, id] = [company.newId(), company.newId()];
    // Both .xls and .xlsx make a sheet: "Budget.XLS" gets an id with `e2_`, a name with another
    // ending one with `w2_`.
    const kind = /\.xlsx?$/i.test(name) ? EntryType.kEntryExcelV2 : EntryType.kEntryWordV2;
    const docid = `${kind === EntryType.kEntryExcelV2 ? "e2_" : "w2_"}${id}`;
    this.files.set(docid, { name, sizeBytes: file.length, sha: createHash("sha1").update(file).digest("hex") });
    const timer = setTimeout(() => {
      const one = this.imports.get(taskid);
      if (!one) return;
      try {
        // Reading comes before creating, so a damaged file throws while there is still no entry to
        // clean up.
        const text = readText(name, file);
        files.create(by, target, name.replace(/\.\w+$/, ""), kind, 0, id);
        company.texts.write(docid, text);
        one.status = done;
      } catch {
        one.status = importFailed;
      }
    }, takesMs);
    timer.unref();
    this.imports.set(taskid, { docid, status: running, timer });
    return { docid, taskid };
  }

  find(taskId: string): Import | undefined {
    return this.imports.get(taskId);
  }

  /** False when it had ended before. */
  cancel(taskId: string): boolean {
    const one = this.imports.get(taskId);
    // An unknown id yields undefined here and so counts as ended.
    if (one?.status !== running) return false;
    clearTimeout(one.timer);
    return this.imports.delete(taskId);
  }

  fileOf(docId: string): ImportedFile | undefined {
    return this.files.get(docId);
  }
}

/** Of the older formats nothing but the name shows. */
function readText(name: string, file: Buffer): string {
  if (/\.docx$/i.test(name)) return readDocument(file).join("\n");
  if (/\.txt$/i.test(name)) return file.toString();
  if (!/\.xlsx$/i.test(name)) return name;
  // Only the first sheet is taken, and a workbook without sheets gives an empty text.
  const [sheet] = readSheets(file);
  return (sheet?.rows ?? []).map((cells) => cells.join("\t")).join("\n");
}
