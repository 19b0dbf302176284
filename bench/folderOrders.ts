/*
 * Fills two stores with folders of equal size, one holding a single folder and the other ten, and
 * times the listing of the same folder in both. A ratio near 1 shows that the cost follows the
 * folder and not the whole table. The larger store is then read with all columns, through the
 * controller and through the SQLite binding itself, which shows what the layers between them add.
 * The caller owns the folder the files are put in; here the stores are closed but not deleted.
 */
import { join } from "node:path";
import Database from "better-sqlite3-multiple-ciphers";
import { FILELIST_SORTTYPE } from "@/common/constants/fileItem";
import { createUserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { StringUtils } from "@/node/lib/StringUtils";
import { median, type Figure } from "./figure";

const entryCount = 10_000;
const rounds = 9;

/**
 * What a folder of 10,000 entries costs: in each order, in a store that holds nothing else and in one with ten times the rows;
 * and with all that is known of the entries.
 */
export async function* measureFolderOrders(folder: string): AsyncGenerator<Figure> {
  const small = await openStore(join(folder, "small.sqlite"), 1);
  const large = await openStore(join(folder, "large.sqlite"), 10);
  try {
    for (const [order, sortType] of Object.entries(FILELIST_SORTTYPE)) {
      const times: Array<[number, number]> = [];
      for (let round = 0; round < rounds; round += 1)
        times.push([await list(small.files, sortType), await list(large.files, sortType)]);
      // Turns the pairs of the rounds into one median for each store: position 0 is the small one,
      // 1 the large one.
      const [ofSmall, ofLarge] = [0, 1].map((n) => median(times.map((pair) => pair[n] ?? Number.NaN)));
      yield {
        name: `10,000 entries by ${order}, 100,000 rows against 10,000`,
        value: ofLarge! / ofSmall!,
        unit: "times",
        most: 1.5,
      };
    }
    const ratios: number[] = [];
    // Both reads fetch folder0 of the large file, one right after the other, and each round gives
    // a ratio of its own.
    for (let round = 0; round < rounds; round += 1)
      ratios.push((await readRows(large.files)) / readBare(join(folder, "large.sqlite")));
    yield { name: "10,000 whole rows against the bare binding", value: median(ratios), unit: "times", most: 1.5 };
  } finally {
    await Promise.all([small.close(), large.close()]);
  }
}

async function list(files: FileItemController, sortType: number): Promise<number> {
  const startedAt = performance.now();
  const { length } = await files.listFileRemoteIdByParentIdAndCondition("folder0", sortType, true);
  // A listing that is cut short or takes in other folders would be timed as if it were right; the
  // count stops the run instead.
  if (length !== entryCount) throw new Error(`${length} entries instead of ${entryCount}`);
  return performance.now() - startedAt;
}

async function readRows(files: FileItemController): Promise<number> {
  const startedAt = performance.now();
  await files.listFileByParentId("folder0");
  return performance.now() - startedAt;
}

function readBare(file: string): number {
  const database = new Database(file);
  // The file is opened and the statement prepared before the clock starts, so that the time covers
  // running the query and building the rows.
  const rows = database.prepare("select * from File where father_id=? order by file_type, name, local_id");
  const startedAt = performance.now();
  rows.all("folder0");
  const elapsedMs = performance.now() - startedAt;
  database.close();
  return elapsedMs;
}

/** The rows of the folders lie among one another, as they do after months of changes. */
async function openStore(file: string, folderCount: number): Promise<{ files: FileItemController; close(): Promise<void> }> {
  const store = await new UserSQLiteOpenHelper(file, async () => {}).open();
  const { files } = createUserTables({
    store: async () => store,
    member: { corpId: "c", vid: "7", nickname: "", driveRoot: "" },
    broadcast: () => {},
  });
  // Row n goes to folder n % folderCount. With ten folders, rows 0, 10, 20 and so on fall to
  // folder0, which thus has 10,000 of the 100,000 rows, as many as in the small store.
  await store.insertEntityList(
    "File",
    Array.from({ length: entryCount * folderCount }, (_, n) => makeRow(n, `folder${n % folderCount}`)),
  );
  return { files, close: () => store.close() };
}

function makeRow(n: number, folder: string): FileItem {
  // Row 1 gets 7,919, row 126 gets 997,794 and row 127 wraps round to 5,710. The modulus is prime
  // and greater than any n used here, so no two rows share a value, and names and times stay
  // distinct.
  const mixed = (n * 7919) % 1_000_003; // neither names nor times lie in the order of the rows
  const name = `季度报告 ${mixed}.docx`;
  return Object.assign(new FileItem(), {
    file_id: `i.1688850000000000.${n}`,
    space_id: "s.1688850000000000.1",
    father_id: folder,
    name,
    newSortedFilename: StringUtils.encodeAlphanumeric(name),
    size: String(mixed * 1024),
    ctime: 1_700_000_000 + mixed,
    mtime: 1_700_000_000 + mixed,
    open_time: mixed,
    update_name: `member ${mixed % 50}`,
    file_type: 2,
    file_status: 1,
    sha: n.toString(16).padStart(40, "0"),
    md5: n.toString(16).padStart(32, "0"),
    relativePath: `${folder}/${name}`,
    relativeIds: `${folder}!i.1688850000000000.${n}`,
  });
}
