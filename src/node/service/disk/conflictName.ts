import { encodeFileName, markFileName } from "@/common/node/encodeFileName";

const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** "plan (Ann 冲突版本 12-23 143705).docx": the member's own version of a file that somebody else has changed, too. */
export function conflictName(name: string, nickname: string, at: Date): string {
  const day = [at.getMonth() + 1, at.getDate()].map(twoDigits).join("-");
  const time = [at.getHours(), at.getMinutes(), at.getSeconds()].map(twoDigits).join("");
  // Wherever the file lies, the disk has taken its name. That of the member is another matter.
  const mark = encodeFileName(` (${nickname} 冲突版本 ${day} ${time})`, "win32");
  return encodeFileName(markFileName(encodeFileName(name), mark));
}
