/*
 * Plays one whole drag against a scripted shell: the page asks for it, the file and the card go
 * out, and letting go ends it. The steps share one clipboard, so their order matters: the member's
 * text must be there before the drag starts and is looked for again after its end.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { pageChannels } from "@/common/constants/pageChannels";
import { decryptText } from "@/main/halyx/ConnectionCrypto";
import { openMainWindow } from "@/main/scriptedShell.fixture";

test("a drag takes the file along, tells Halyx of it by the clipboard, and leaves there what the member had copied", async () => {
  // The handlers read shell only when they are called, by which time the constant is assigned.
  const shell = await openMainWindow({
    service: {
      "FileManager.getLocalPathByFileRemoteId": (id) => (id === "gone" ? "/gone" : join(shell.userData, "a.txt")),
      "FileManager.getFileInfoByFileId": () => ({ name: "a.txt", size: "4" }),
    },
  });
  const { desktop, window, halyx } = shell;
  const { drag, clipboard } = desktop;
  const file = join(shell.userData, "a.txt");
  writeFileSync(file, "text");
  await clipboard.write({ text: "copied" });
  const { bridge } = desktop.pageOf(window);
  // This id leads to a path that does not exist, so it must start no drag. The list expected below
  // has exactly one entry, from the second message.
  bridge.send(pageChannels.ondragstart, "gone");
  bridge.send(pageChannels.ondragstart, ["1", "2"]);
  await expect.poll(() => drag.started).toMatchObject([{ window, file, data: { nb_movefileids: '["1","2"]' } }]);

  await expect.poll(() => clipboard.has("nimbraDragCardUrl")).toBe(true);
  const [scheme, text = ""] = Buffer.from(clipboard.readFormat("nimbraDragCardUrl")).toString().split("://");
  expect(scheme).toBe("tknimbra");
  const card = { file_path: file, file_name: "a.txt", file_size: 4, file_id: "1", timestamp: expect.any(Number) };
  // The size was given as the text "4" and must arrive as the number 4. Only the first id has a
  // card, though the drag's data names both.
  expect(JSON.parse(decryptText(text, halyx.keys().token))).toEqual({ files: [card] });
  expect(clipboard.readText()).toBe("");

  drag.started[0]?.letGo();
  await expect.poll(() => clipboard.readText()).toBe("copied");
});
