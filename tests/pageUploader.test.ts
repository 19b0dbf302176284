import { createHash } from "node:crypto";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { expect, test } from "vitest";
import { Vorlix_FileCreateFunc as Func } from "@/common/wire/files";
import { alias } from "../vite.alias";
import { DriveClient, LinkClient } from "../standins/clients.fixture";
import { readStandinsFile } from "../standins/profile";
import { startForTest } from "./nimbra";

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

test("a page sends a file to storage by itself, over a block that is lost on the way", async (context) => {
  await buildUploader();
  const { control, profile, mainWindow: page } = await startForTest(context);
  const link = await LinkClient.open((await readStandinsFile(profile))!);
  context.onTestFinished(() => link.close());
  const drive = await DriveClient.signIn(link);
  const [member] = await control.members();
  const [{ vid, id: corpId } = { vid: "", id: "" }] = await control.companiesOf(member!.vid);
  const spaceId = await control.addSpace(vid, "公告");
  const { nimbra_admin_address: address, nimbra_admin_port: port } = drive.server;
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 2, times: 1, misdeed: { kind: "cut" } });

  const bytes = Uint8Array.from({ length: 1_500_000 }, (_, at) => at % 251);
  const file = { corp_id: corpId, vid, space_id: spaceId, father_id: spaceId, name: "附件.bin", size: bytes.length };
  const ask = (func: number, fields: object): Promise<object> => drive.ask("disk/filecreate", { ...file, func, ...fields });
  await page.exposeFunction("register", (fields: object) => ask(Func.kNewCreateFile, fields));
  const storeId = await page.evaluate<string>(`(async () => {
    const { CargonWebUploader } = await import("/${script}");
    const bytes = Uint8Array.from({ length: ${bytes.length} }, (_, at) => at % 251);
    return new Promise((done, fail) => {
      new CargonWebUploader({
        events: {
          async createFile(file, registered) {
            const { key: fileKey, store_id: fileId } = await register({ sha: file.get("sha"), md5: file.get("md5") });
            registered(true, { domain: "${address}:${port}", fileKey, fileId });
          },
          fileError: fail,
          fileComplete: (file) => done(file.get("fileId")),
        },
      }).add([new File([bytes], "附件.bin")]);
    });
  })()`);
  await ask(Func.kNewUploadResult, { store_id: storeId });
  const made = (await control.filesOf(vid, spaceId)).find(({ name }) => name === file.name);
  const sha = createHash("sha1").update(bytes).digest("hex");
  expect(await control.contentOf(made!.id)).toMatchObject({ sizeBytes: bytes.length, sha });
});
