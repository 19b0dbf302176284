/*
 * Checks that encoded file names stay single directory entries, and that the stored path and id
 * path of each joined entry continue those of its folder. `run` goes through the table of checks
 * in turn and wraps each in a `TestCase`. A check answers a list of complaints: an empty one is a
 * success, a filled one a failure, and a throw an error of that check alone.
 */
import { basename, sep } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { TestCase, TestResult } from "@/node/automation/TestCase";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { encodeFileName } from "@/common/node/encodeFileName";

/** Answers what is wrong; nothing when all is well. */
type Check = (store: () => Promise<SQLiteHelper>) => Promise<readonly string[]> | readonly string[];

/**
 * Bounds the rows of one query, and so the length of the details in the dump.
 */
const mostShown = 20;

/** Entries of the store whose place does not follow from that of the folder above them. */
const findStrays =
  (condition: string, params: readonly string[]): Check =>
  async (store) => {
    // `condition` becomes part of the SQL text, so values belong in `params`, in the order of the
    // question marks. Entries without a folder row in the same space, or with an empty id path on
    // either side, are left out.
    const rows = await (
      await store()
    ).query(
      `select entry.file_id as id, entry.name from File entry join File folder
        on folder.file_id=entry.father_id and folder.space_id=entry.space_id
        where folder.relativeIds<>'' and entry.relativeIds<>'' and not (${condition}) limit ${mostShown}`,
      [...params],
    );
    return rows.map(({ id, name }) => `${String(id)} ${String(name)}`);
  };

const oddNames = ["..", ".", "a/b", "../../etc/passwd", "a\\..\\b", "C:", "报表?.xlsx", "end."];

const checks: Readonly<Record<string, Check>> = {
  文件名编码后仍是一个目录项: () =>
    oddNames.filter((name) => {
      const encoded = encodeFileName(name);
      // A name with a separator differs from its own basename; the pattern catches "", "." and
      // "..", which basename would let through.
      return encoded !== basename(encoded) || /^\.{0,2}$/.test(encoded);
    }),
  本地路径与上级目录一致: findStrays(
    "substr(entry.relativePath, 1, length(folder.relativePath) + 1) = folder.relativePath || ?",
    [sep],
  ),
  编号路径与上级目录一致: findStrays("entry.relativeIds = folder.relativeIds || ? || entry.file_id", [FileItem.RelativeIdSep]),
};

/** Checks on the member's own machine how the places of files are put together. */
export class FileListAutomation {
  /**
   * A function, so that the store is only asked for inside a check, where a failure to open it is
   * caught.
   */
  constructor(private readonly store: () => Promise<SQLiteHelper>) {}

  async run(): Promise<readonly TestCase[]> {
    const done: TestCase[] = [];
    for (const [name, check] of Object.entries(checks)) done.push(await this.runOne(new TestCase(name), check));
    return done;
  }

  private async runOne(testCase: TestCase, check: Check): Promise<TestCase> {
    try {
      const wrong = await check(this.store);
      testCase.setResult(wrong.length > 0 ? TestResult.FAIL : TestResult.SUCCESS);
      // Must follow `setResult`, which overwrites the description with its standard text.
      if (wrong.length > 0) testCase.setDesciption(wrong.join("\n"));
    } catch (error) {
      testCase.setResult(TestResult.ERROR);
      testCase.setDesciption(String(error));
    }
    return testCase;
  }
}
