import type { TaskCells } from "@/common/contract/taskRecords";
import { emptyRecord, type DocumentRecord } from "@/renderer/editor/storedDocument";

/** Notes as the editor takes them. Old ones are a plain text, and those that were just sent are still JSON text. */
export function readNotes(notes: TaskCells["remarks"]): Partial<DocumentRecord> {
  if (!notes) return emptyRecord;
  const record = typeof notes === "string" ? parseRecord(notes) : notes;
  if (!record) return { text: notes as string };
  return "text" in record ? (record as Partial<DocumentRecord>) : { text: record.abstract };
}

function parseRecord(text: string): Exclude<TaskCells["remarks"], string> {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null && "abstract" in value ? (value as { abstract: string }) : undefined;
  } catch {
    return undefined;
  }
}
