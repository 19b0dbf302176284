/*
 * Runs the upload class by itself in a page of the started app. A small Vite build writes it as a
 * script among the built pages, the page imports that script and sends a file of 1,500,000 bytes
 * into a space, while the storage peer cuts one request. What arrived is then compared with what
 * was sent by id, size and SHA-1. The build has to be finished before the page imports its result.
 */
import { createHash } from "node:crypto";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { expect, test } from "vitest";
import { alias } from "../vite.alias";
import { startForTest } from "./nimbra";

/**
 * Serves twice, as the name below outDir and, after a slash, as the address the page imports.
 */
const script = "assets/attachmentsOfTest.js";

/** Put beside the built pages, whose rules hold for it. */
const buildAttachments = (): Promise<unknown> =>
  build({
    configFile: false,
    root: fileURLToPath(new URL("../src/renderer", import.meta.url)),
    publicDir: false,
    logLevel: "error",
    resolve: { alias },
    build: {
      target: "chrome120",
      outDir: fileURLToPath(new URL("../dist/pages", import.meta.url)),
      emptyOutDir: false,
      rolldownOptions: {
        input: fileURLToPath(new URL("../src/renderer/editor/uploads/Attachments.ts", import.meta.url)),
        preserveEntrySignatures: "strict",
        output: { entryFileNames: script },
      },
    },
  });

test("a page puts a file into a space by itself, over a block that is lost on the way", async (context) => {
  await buildAttachments();
  const { control, mainWindow: page } = await startForTest(context);
  const [member] = await control.members();
  const [{ vid, id: corpId } = { vid: "", id: "" }] = await control.companiesOf(member!.vid);
  const spaceId = await control.addSpace(vid, "公告");
  // Spares the first such request and cuts the second, once, so that sending it again can succeed.
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 2, times: 1, misdeed: { kind: "cut" } });

  // The values run from 0 to 250 and start again at position 251. As 251 is prime, the pattern
  // does not line up with blocks of a round size, so a swapped or doubled block changes the hash.
  // The page makes the same bytes by the same formula, and the two must stay alike.
  const bytes = Uint8Array.from({ length: 1_500_000 }, (_, at) => at % 251);
  const [id, shares] = await page.evaluate<readonly [string, readonly number[]]>(`(async () => {
    const { Attachments } = await import("/${script}");
    const bytes = Uint8Array.from({ length: ${bytes.length} }, (_, at) => at % 251);
    const shares = [];
    const owner = ${JSON.stringify({ corp_id: corpId, vid, space_id: spaceId })};
    const attachments = new Attachments(window.desktop.getGlobal("serverBase"), owner);
    return [await attachments.send(new File([bytes], "附件 1.bin"), (share) => shares.push(share)), shares];
  })()`);
  expect((await control.filesOf(vid, spaceId)).find(({ name }) => name === "附件 1.bin")).toMatchObject({ id });
  const sha = createHash("sha1").update(bytes).digest("hex");
  expect(await control.contentOf(id)).toMatchObject({ sizeBytes: bytes.length, sha });
  expect(shares.at(-1)).toBe(1); // of the ring around its icon
});
