/*
 * Writes a text file into the profile folder, hands its path to the page over a dialog channel,
 * and follows the import until the new document shows the file's words. The path is given ahead of
 * the click on the import button, as nothing in the test works a file dialog. The last check reads
 * which rows are selected.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { dialogChannels } from "@/common/contract/systemDialog";
import { documentNamed, documentsOf } from "./documentsOnView";
import { pageNamed, startForTest } from "./nimbra";

test("a local file becomes a document that opens with its text", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow: page, browser, profile } = nimbra;
  await page.evaluate(() => (globalThis as any).desktop.getGlobal("mainProcessModule").LettrioWindowController.openMainWindow());
  const window = await pageNamed(browser, "lettrio.html");
  const path = join(profile, "会议记录.txt");
  await writeFile(path, "先说结论");
  const answer = [dialogChannels.prepare, [path]] as const;
  await window.evaluate(([channel, paths]) => (globalThis as any).desktop.invoke(channel, paths), answer);
  // Selects another row first, so that the final check can tell a selection that moved from one
  // that grew.
  await window.locator("[role=row] [data-name]").first().click();
  const documents = await documentsOf(nimbra); // who connects while a document's frame comes may miss it
  await window.getByRole("button", { name: "导入文档" }).click();
  await window.getByText("查看文档").click();
  const document = await documentNamed(documents, "会议记录");
  await document.frameLocator("iframe").getByText("先说结论").waitFor();
  // The one that was chosen before is not: with the next key they would go together.
  const chosen = (): Promise<string[]> => window.locator("[aria-selected=true] [data-name]").allTextContents();
  await expect.poll(chosen).toEqual([expect.stringContaining("会议记录")]);
});
