/*
 * Runs LinuxShell against small scripts that take the place of the desktop's programs. Each test
 * gets a new folder of them in front of PATH, and each script writes down its arguments, which the
 * test then compares. For addresses with a secret the test also plays the browser and requests the
 * local address that the script was given.
 */
import { execFile } from "node:child_process";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LinuxShell } from "@/desktop/system/linuxShell";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "programs-"));
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** A program that writes down its arguments, one a line, and may do more. */
function install(name: string, exitCode: number, more = ""): () => readonly string[] {
  const record = join(folder, `${name}.args`);
  // Each start writes the record anew, so a reader sees the latest start alone, and reading before
  // the first one throws. An argument that holds a line break would count as two.
  writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" > '${record}'\n${more}\nexit ${exitCode}\n`);
  chmodSync(join(folder, name), 0o755);
  return () => readFileSync(record, "utf8").trimEnd().split("\n");
}

const shell = new LinuxShell(new Set(["https:"]), "zh-CN");
const oddPath = '/tmp/it\'s $(here) & "there".txt';

test("outside text reaches a program as one argument, and only as a kind of address that is allowed", async () => {
  const opened = install("xdg-open", 0);
  await shell.openExternal("https://example.com/?a=$(id)&b='x y'");
  // The URL parser has encoded the quotes and the blank of the query, 'x y' becoming %27x%20y%27,
  // but leaves $(id) as it is: only the argument list keeps a shell from running it.
  expect(opened()).toEqual(["https://example.com/?a=$(id)&b=%27x%20y%27"]);
  await shell.openPath(oddPath);
  expect(opened()).toEqual([oddPath]);
  // The first two are valid addresses whose scheme is not in the set; "--help" fails earlier,
  // because it can't be parsed as an address at all.
  for (const address of ["file:///etc/passwd", "javascript:alert(1)", "--help"])
    await expect(shell.openExternal(address)).rejects.toThrow();
  await expect(shell.openPath("--help")).rejects.toThrow("no full path");
});

/** Asks for an address as another account of the machine. Fails, or answers 0, when its connection is ended. */
const askAs = async (uid: number, address: string): Promise<number> => {
  // With -e there is no script path, so the address is argv[1] and not argv[2]. A failed fetch
  // ends the process with an error, which rejects the promise below.
  const script = "fetch(process.argv[1], { redirect: 'manual' }).then(({ status }) => console.log(status))";
  return Number((await promisify(execFile)(process.execPath, ["-e", script, address], { uid, gid: uid, cwd: "/" })).stdout);
};

test.each(["?token=secret", "cgi-bin/doc/scrivo/word?docid=w2_1&scode=secret", "cgi-bin/disk/s?k=secret"])(
  "an address with a secret reaches the browser, and nobody who reads what programs are started with: %s",
  async (page) => {
    const opened = install("xdg-open", 0);
    const secret = `https://example.com/${page}`;
    await new LinuxShell(new Set(["https:"]), "zh-CN").openExternal(secret);
    const [address = ""] = opened();
    expect(address).toMatch(/^http:\/\/127\.0\.0\.1:/);
    // Only root can start a process as another account, so other users skip this check. It comes
    // before our own request, while the address still waits for its browser.
    if (process.getuid?.() === 0) expect(await askAs(65_534, address).catch(() => 0)).toBe(0);
    const answer = await fetch(address, { redirect: "manual" });
    expect([answer.status, answer.headers.get("location")]).toEqual([302, secret]);
    // Our own user is refused as well when the path is not the random one.
    expect((await fetch(new URL("/", address))).status).toBe(403);
  },
);

test("a browser that can't reach us gets what all may see, also when we end first", async () => {
  const opened = install("xdg-open", 0);
  // Nobody requests the first address, so after 50 ms the wait ends and xdg-open is started again
  // with the second one. That start replaces the record, hence the polling.
  await new LinuxShell(new Set(["https:"]), "zh-CN", 3_000, 50).openUnseen(
    "https://example.com/?token=secret",
    "https://example.com/1",
  );
  await expect.poll(opened).toEqual(["https://example.com/1"]);
  const ending = new LinuxShell(new Set(["https:"]), "zh-CN");
  await ending.openUnseen("https://example.com/?token=secret", "https://example.com/2");
  // Ends the wait long before its usual 30 seconds. It doesn't wait for the program that it
  // starts, so this result is polled too.
  ending.close();
  await expect.poll(opened).toEqual(["https://example.com/2"]);
});

test("a file is shown by the file manager; where there is none, its folder is opened", async () => {
  const asked = install("gdbus", 0);
  await shell.showInFolder(oddPath);
  // The whole list is one argument for gdbus. The apostrophe must be %27, or it would end the
  // quoted text inside that list.
  expect(asked()).toContain("['file:///tmp/it%27s%20$(here)%20&%20%22there%22.txt']");
  // Replaces the script by one that fails, which sends showInFolder on to xdg-open with the parent
  // folder.
  install("gdbus", 1);
  const opened = install("xdg-open", 0);
  await shell.showInFolder(oddPath);
  expect(opened()).toEqual(["/tmp"]);
});

test("a program that fails to open something is a failure", async () => {
  install("xdg-open", 3);
  // The script ends well within the 3 seconds in which an exit code still counts; a program that
  // runs longer is taken as started.
  await expect(shell.openPath("/tmp")).rejects.toThrow("code 3");
});
