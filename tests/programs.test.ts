/*
 * Lets bash, git, tar and cp work inside a space's local folder and then polls the server until it
 * holds the same tree. Local disk and server are both turned into sorted lines of path and MD5, so
 * a missing entry, a leftover draft or a duplicate makes the two lists differ.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { invokeFrom, startForTest } from "./nimbra";

const digestOf = (path: string): string => createHash("md5").update(readFileSync(path)).digest("hex");

/** Files by their paths with their digests, folders with an empty text. */
function readTree(top: string): string[] {
  const entries = readdirSync(top, { recursive: true, withFileTypes: true }).filter(({ name }) => name !== ".Nimbra");
  return entries.map((entry) => {
    const path = join(entry.parentPath, entry.name);
    // Cuts off the top folder and its slash: with top "/p/work", the folder "/p/work/tree/a" gives
    // "tree/a " with the space at the end. readServer must build its lines in the same form.
    return `${path.slice(top.length + 1)} ${entry.isDirectory() ? "" : digestOf(path)}`;
  });
}

/**
 * Needs bash for the braces in {a,b/c}. The repository and the source tree are made beside the
 * drive folder, so only their copies land in it. Each round renames a draft over the document, and
 * sed then turns the last content, 5, into 6.
 */
const work = `
  mkdir ../repository && cd ../repository && git init -q && echo 1 > a && git add . && git commit -qm 1 && cd -
  git clone -q ../repository clone
  mkdir -p ../tree/{a,b/c} && for n in $(seq 30); do echo $n > ../tree/b/c/$n; done
  tar cf - -C .. tree | tar xf -
  cp -a ../tree copied
  for n in $(seq 5); do echo $n > .draft$n; mv .draft$n document; sleep 0.3; done
  sed -i s/5/6/ document`;

test("what archives, git and programs that save under another name leave in the drive is on the server once", async (context) => {
  const { control, mainWindow: page, profile } = await startForTest(context);
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "work");
  await invokeFrom(page, "RoomManager.getRoomListExceptTrashRoom", {}, false);
  const find = (): string => execFileSync("find", [profile, "-type", "d", "-name", "work"], { encoding: "utf8" }).trim();
  await expect.poll(find).not.toBe("");
  const top = find();
  // Git refuses to commit without an identity, and with HOME in the profile it doesn't read the
  // .gitconfig of whoever runs the test.
  const author = { GIT_AUTHOR_NAME: "a", GIT_AUTHOR_EMAIL: "a@b", GIT_COMMITTER_NAME: "a", GIT_COMMITTER_EMAIL: "a@b" };
  execFileSync("bash", ["-ec", work], { cwd: top, env: { ...process.env, ...author, HOME: profile } });

  const readServer = async (): Promise<string[]> => {
    const entries = await control.filesOf(vid, spaceId);
    const byId = new Map(entries.map((entry) => [entry.id, entry]));
    // Climbs by parent until an id is not among the entries, which ends the path: c in b in tree
    // gives "tree/b/c".
    const pathOf = (id: string): string => {
      const entry = byId.get(id);
      return entry ? join(pathOf(entry.parentId), entry.name) : "";
    };
    return Promise.all(
      entries.map(async ({ id, kind }) => `${pathOf(id)} ${kind === 1 ? "" : (await control.contentOf(id)).md5}`),
    );
  };
  const expected = readTree(top).toSorted();
  // The two copies of the tree make 2 × 34 = 68 entries (4 folders and 30 files each) and the
  // document one more, so more than 80 shows that the clone is there too.
  expect(expected.length).toBeGreaterThan(80);
  await expect.poll(async () => (await readServer()).toSorted(), { timeout: 100_000, interval: 1_000 }).toEqual(expected);
});
