import { expect, test } from "vitest";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a file is opened where it lies, and one that is not here opens nothing", async () => {
  const opened: string[] = [];
  const { platform } = await openTestPage(
    { render: () => null },
    {
      shell: { modules: { mainService: { openFileInSystem: async (path) => void opened.push(path) } } },
      service: (method, [id]) => (method.endsWith("getLocalPathByFileRemoteId") && id === "here" ? "/drive/a.txt" : ""),
    },
  );
  await platform.Logic.open({ id: "here" });
  await expect(platform.Logic.open({ id: "elsewhere" })).rejects.toThrow("no copy");
  expect(opened).toEqual(["/drive/a.txt"]);
});

test("a build without documents does nothing where they are asked for", async () => {
  const modules = { loginAccount: { corpId: "1" }, appConnectionManager: { halyx_getHalyxLangConfig: async () => "en" } };
  const shell = { globals: { mainProcessModule: modules as never } };
  const { platform } = await openTestPage({ render: () => null }, { shell });
  await expect(platform.Logic.openlettrioAndReport({ id: "f", type: 20, doc_id: "d" })).resolves.toBeUndefined();
  await expect(platform.Logic.openLettrioTmlStore("banner")).resolves.toBeUndefined();
});
