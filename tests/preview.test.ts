/*
 * Looks at a shared space as a member who may only preview. The member steps from one picture to
 * the next past forty other files while a colleague renames and deletes what is on view, and the
 * watermark must name the member. Later the right is raised, and the open preview has to offer the
 * management of rights without being reopened. At the end the profile folder is searched for the
 * pictures' bytes, of which none may have stayed.
 */
import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { Vldiskfilecomm_AuthType as Right } from "@/common/wire/spaces";
import { rowOf } from "./filesOnView";
import { invokeFrom, pageNamed, startForTest } from "./nimbra";

test("who may only look goes through pictures under their watermark, also while a colleague deletes them, and keeps none", async (context) => {
  const { mainWindow: page, browser, control, profile } = await startForTest(context);
  const { vid } = await control.halyx();
  const by = (await control.members()).find((member) => member.vid !== vid)?.vid ?? "";
  await control.changeSettings({ forcesWatermark: true });
  const spaceId = await control.addSpace(by, "照片");
  const mark = "only for looking at, and for nothing else";
  // Bytes after a PNG's end do not disturb its display, so the words travel along unseen and can
  // be searched for in any plain copy on disk.
  const picture = Buffer.concat([await readFile("docs/main-window.png"), Buffer.from(mark)]);
  const ids = new Map<string, string>();
  for (const name of ["a.png", "c.png"]) ids.set(name, await control.putFile(by, spaceId, name, picture));
  // Two digits throughout keep b10 to b49 in order between a.png and c.png, so the next picture
  // lies forty rows away.
  for (let number = 10; number < 50; number++) await control.addFile(by, spaceId, `b${number}.step`);
  await control.shareSpace(by, spaceId, vid, Right.kPreviewOnly);

  await page.locator(".nb_leftbar_list").getByText("照片", { exact: true }).click();
  await rowOf(page, "a.png").dblclick();
  const preview = await pageNamed(browser, "preview.html");
  const title = preview.locator("h1");
  const shown = preview.locator(".nb_preview_area img");
  // The width is 0 until a picture has loaded, and stays so for a broken one.
  const isWhole = (): Promise<boolean> =>
    shown.evaluate((image) => (image as { readonly naturalWidth?: number }).naturalWidth !== 0);
  await expect.poll(isWhole).toBe(true);
  const tile = await preview.locator(".nb_previewWaterMark").evaluate((mark) => (mark as any).style.backgroundImage as string);
  const { nickname, mobile } = (await invokeFrom(preview, "loginAccount.getUserInfo")).body;
  // The tile is a data address whose decoded content is markup, so the name and the last four
  // digits of the number can be read as text.
  const written = Buffer.from(/base64,([^"]+)/.exec(tile)?.[1] ?? "", "base64").toString();
  expect(written).toContain(`>${nickname}${mobile.slice(-4)}<`);
  expect(mobile).toMatch(/^\d{11}$/);
  expect(await preview.getByRole("button", { name: "打开" }).count()).toBe(0);

  await preview.keyboard.press("ArrowRight"); // beyond what the list has drawn
  await title.getByText("c.png").waitFor();
  await expect.poll(isWhole).toBe(true);
  await preview.getByRole("option", { name: "c.png" }).waitFor();

  await control.renameFile(by, ids.get("c.png") ?? "", "d.png");
  await title.getByText("d.png").waitFor();
  await control.removeFile(by, ids.get("c.png") ?? "");
  // The deleted file was the last in order, so the preview falls back to the one before it, which
  // is no picture.
  await title.getByText("b49.step").waitFor();
  await preview.getByText("该文件暂不支持预览").waitFor();

  await control.shareSpace(by, spaceId, vid, Right.kManage);
  await preview.getByRole("option", { name: "b48.step" }).click();
  await preview.getByRole("button", { name: "更多" }).click();
  await preview.getByRole("menuitem", { name: "权限管理" }).click();
  await preview.getByRole("dialog").getByText("空间“照片”的成员均可访问").waitFor();

  // grep ends with status 1 when it finds nothing, which rejects the promise; the wanted outcome
  // therefore comes through the catch.
  const found = await promisify(execFile)("grep", ["-rlF", "--exclude-dir=standins", mark, profile]).catch(() => ({
    stdout: "",
  }));
  expect(found.stdout).toBe("");
});
