import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, extname } from "node:path";
import { Logger } from "@/common/logsink";
import { markerName } from "@/common/node/encodeFileName";

const log = new Logger("DriveFileFilter");

const systemNames = new Set([".DS_Store", "thumbs.db", "Thumbs.db", "desktop.ini", "_desktop.ini", markerName]);
const temporaryNames = [
  /^~\$/, // whoever has an office document open
  /^\.~/,
  /^~.+\.tmp$/s,
  /^ppt[\da-f]+\.tmp$/i,
  /^lu\d[\da-z]*\.tmp$/i, // an office program is saving, or has ended in the middle of it
  /\.(?:sw[pon]|dwl2?|idlk)$/,
  /~\.sketch$/,
];
/** Windows can't keep them. */
const oddEnding = /[. ]$/;
/** Spreadsheet programs write a new version under such a name. */
const spreadsheetDraft = /^[\da-f]{8}(?:\.tmp)?$/i;
const spreadsheet = /\.xlsx?$/;
/** Editors and databases keep them beside a file. "-wal" is none of them: it may hold what is not in the database yet. */
const companion = /^(?:#(.+)#|(.+)-(?:journal|shm))$/s;
/** No program takes so long over it: what is called so and has no ".tmp" behind it is the member's own. */
const draftMs = 180_000;

const officeDocument = /\.(?:doc[xm]?|dot[xm]?|rtf|wps|odt|xls[xmb]?|xlt[xm]?|csv|et|ods)$/i;
const putAsideByOffice = /^[\da-f]{8}\.tmp$/i;

/** An office program calls the old file so while it saves the new one. */
export const isPutAsideByOffice = (oldName: string, newName: string): boolean =>
  officeDocument.test(oldName) && putAsideByOffice.test(newName);

/** An entry and the names beside it. Other programs' temporary files show only by their neighbours. */
export type Candidate = {
  readonly name: string;
  readonly isFolder: boolean;
  readonly siblings: readonly string[];
  readonly mtimeMs: number;
};

/** Knows what never goes to the server: leftovers of systems and programs. */
export const DriveFileFilter = {
  /** For a path that may be gone: then its name decides. What can't be read is not synced. */
  async filter(path: string): Promise<boolean> {
    const name = basename(path);
    if (!this.filterWithWinEaFile(name) || !this.filterWithFilename(name)) return false;
    try {
      const stats = await lstat(path).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== "ENOENT") throw error;
      });
      if (!stats) return true;
      if (!stats.isFile() && !stats.isDirectory()) {
        log.info("neither a file nor a folder:", path);
        return false;
      }
      const isFolder = stats.isDirectory();
      // Thousands of new files in one folder are asked about one by one: it is read only for those whose neighbours count.
      const dependsOnOthers = isFolder ? name.endsWith(".files") : spreadsheetDraft.test(name) || companion.test(name);
      return (
        !dependsOnOthers || this.filterAmong({ name, isFolder, siblings: await readdir(dirname(path)), mtimeMs: stats.mtimeMs })
      );
    } catch (error) {
      log.warn(`filter fail ${path}`, error);
      return false;
    }
  },

  filterAmong(candidate: Candidate): boolean {
    const { name } = candidate;
    return (
      this.filterWithWinEaFile(name) &&
      this.filterWithFilename(name) &&
      this.filterWithExcelTmpFile(candidate) &&
      this.filterWithCompanion(candidate) &&
      this.filterWithWordTmpFolder(candidate)
    );
  },

  /** Another stream of a file. */
  filterWithWinEaFile: (name: string): boolean => process.platform !== "win32" || !name.includes(":"),

  filterWithFilename: (name: string): boolean =>
    !systemNames.has(name) &&
    !temporaryNames.some((rule) => rule.test(name)) &&
    !oddEnding.test(name) &&
    !(process.platform === "darwin" && name.startsWith("._")),

  filterWithExcelTmpFile: ({ name, isFolder, siblings, mtimeMs }: Candidate): boolean =>
    isFolder ||
    !spreadsheetDraft.test(name) ||
    !siblings.some((other) => spreadsheet.test(other)) ||
    (!name.includes(".") && Math.abs(Date.now() - mtimeMs) > draftMs),

  /** A text "Reise-journal" beside a folder "Reise" is the member's own. */
  filterWithCompanion({ name, isFolder, siblings }: Candidate): boolean {
    const [, edited, database] = companion.exec(name) ?? [];
    const main = edited ?? database ?? "";
    return isFolder || extname(main) === "" || !siblings.includes(main);
  },

  /** It stays out for now alone. */
  mayBeDraft(candidate: Candidate): boolean {
    return !this.filterAmong(candidate) && this.filterAmong({ ...candidate, mtimeMs: 0 });
  },

  /** It never goes up, either, but is the member's own and no leftover. */
  isNamedOddly: (name: string): boolean => oddEnding.test(name),

  /** The pictures of a document that was saved as a web page. */
  filterWithWordTmpFolder: ({ name, isFolder, siblings }: Candidate): boolean =>
    !isFolder || !name.endsWith(".files") || !siblings.includes(name.replace(/\.files$/, ".doc")),

  /** On macOS some documents are folders. */
  isMacPackageFolder: (path: string): boolean => path.endsWith(".oplx"),
};
