import { createHash } from "node:crypto";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { expect, test } from "vitest";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { alias } from "../vite.alias";
import { invokeFrom, startForTest } from "./nimbra";

const script = "assets/uploaderOfTest.js";

/** No window of the program has it yet: it is put beside the built pages, whose rules hold for it. */
const buildUploader = (): Promise<unknown> =>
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
        input: fileURLToPath(new URL("../src/renderer/uploader/CargonWebUploader.ts", import.meta.url)),
        preserveEntrySignatures: "strict",
        output: { entryFileNames: script },
      },
    },
  });

test("a page registers a file and sends it to storage by itself, over a block that is lost on the way", async (context) => {
  await buildUploader();
  const { control, mainWindow: page } = await startForTest(context);
  const [member] = await control.members();
  const [{ vid, id: corpId } = { vid: "", id: "" }] = await control.companiesOf(member!.vid);
  const spaceId = await control.addSpace(vid, "公告");
  const host = new URL((await invokeFrom(page, "RestManager.getAdminServerConfigBashUrl")).body).host;
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 2, times: 1, misdeed: { kind: "cut" } });

  const bytes = Uint8Array.from({ length: 1_500_000 }, (_, at) => at % 251);
  const file = { corp_id: corpId, vid, space_id: spaceId, father_id: spaceId, name: "附件.bin", size: bytes.length };
  const { kNewCreateFile, kNewUploadResult } = Vorlix_FileCreateFunc;
  await page.evaluate(`(async () => {
    async function ask(func, fields) {
      const body = new URLSearchParams({ ...${JSON.stringify(file)}, func, ...fields });
      const { head, body: answer } = await (await fetch("/~/${host}/cgi-bin/disk/filecreate", { method: "POST", body })).json();
      if (head.ret !== 0) throw new Error(String(head.ret));
      return answer;
    }
    const { CargonWebUploader } = await import("/${script}");
    const bytes = Uint8Array.from({ length: ${bytes.length} }, (_, at) => at % 251);
    return new Promise((done, fail) => {
      new CargonWebUploader({
        events: {
          async createFile(file, registered) {
            const { key: fileKey, store_id: fileId } = await ask(${kNewCreateFile}, { sha: file.get("sha"), md5: file.get("md5") });
            registered(true, { domain: "${host}", fileKey, fileId });
          },
          fileError: fail,
          fileComplete: (file) => done(ask(${kNewUploadResult}, { store_id: file.get("fileId") })),
        },
      }).add([new File([bytes], "附件.bin")]);
    });
  })()`);
  const made = (await control.filesOf(vid, spaceId)).find(({ name }) => name === file.name);
  const sha = createHash("sha1").update(bytes).digest("hex");
  expect(await control.contentOf(made!.id)).toMatchObject({ sizeBytes: bytes.length, sha });
});
