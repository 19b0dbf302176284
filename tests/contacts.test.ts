/*
 * Runs two programs in one company: in the first an administrator adds, changes and deletes
 * members, and in the second a colleague's address book must follow without being reloaded. Each
 * stage acts on the first page and waits on the second. The stages build on each other, since the
 * member added last stays open for the edit and the deletion.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { invokeFrom, pageNamed, startForTest, type Nimbra } from "./nimbra";

async function openAddressBook({ mainWindow, browser }: Nimbra, file: string): Promise<Page> {
  await mainWindow.getByRole("button", { name: "更多" }).first().click();
  await mainWindow.getByText("通讯录", { exact: true }).click();
  return pageNamed(browser, file);
}

/**
 * Matches the name exactly and inside the row, so a row whose text merely contains it isn't taken.
 */
const row = (page: Page, name: string) => page.getByRole("treeitem").filter({ has: page.getByText(name, { exact: true }) });
const press = (page: Page, name: string): Promise<void> => page.getByRole("button", { name, exact: true }).click();

test("an administrator keeps the directory, and a colleague's open address book follows", async (context) => {
  const admin = await startForTest(context);
  // Joins the first program's profile, so both see the same directory.
  const colleague = await startForTest(context, { join: admin.profile });
  const own = await openAddressBook(admin, "contactAdmin.html");
  const others = await openAddressBook(colleague, "contact.html");
  const [company] = await admin.control.departments();
  await row(others, company!.name).waitFor();

  async function addMember(name: string, mobile: string, departments: readonly string[]): Promise<void> {
    await press(own, "添加成员");
    await own.getByRole("button", { name: "手动添加成员" }).click();
    await own.getByLabel("姓名").fill(name);
    await own.getByLabel("手机").fill(mobile);
    // The form starts with the company itself as the department. It is removed so that the member
    // ends up only in the departments given.
    await own.getByRole("button", { name: `移除 ${company!.name}` }).click();
    await press(own, "添加");
    const dialog = own.getByRole("dialog");
    for (const department of departments) {
      await dialog.getByLabel("搜索").fill(department);
      await dialog.getByRole("checkbox", { name: department }).click();
    }
    await dialog.getByRole("button", { name: "保存" }).click();
    await press(own, "保存");
    // The heading shows that the member was saved and is open now, which the later edit relies on.
    await own.getByRole("heading", { name }).waitFor();
  }

  // A department, a member in it, and one who is in another department as well.
  await row(own, company!.name).click();
  await press(own, "添加子部门");
  await own.getByLabel("部门名称").fill("新品部");
  await own.keyboard.press("Enter");
  // This click waits until the new department has reached the colleague, and it also makes the
  // list show that department's members.
  await row(others, "新品部").click();
  await addMember("欧阳新", "16600001111", ["新品部"]);
  // With two departments, the member still belongs to one after being taken out of the other.
  await addMember("司徒二", "16600002222", ["新品部", "Munich Office"]);
  await row(others, "欧阳新").waitFor();
  await row(others, "司徒二").click();
  await expect.poll(() => others.getByText(`${company!.name}/Munich Office`).count()).toBe(1);

  // Another name and another place.
  await press(own, "编辑成员信息");
  await own.getByLabel("别名").fill("Stu");
  // Leaves only the second department. The colleague's page must drop the path of the first, and
  // the row must vanish from the list that is open there.
  await own.getByRole("button", { name: "移除 新品部" }).click();
  await press(own, "保存");
  await others.getByRole("heading", { name: "Stu" }).waitFor();
  await expect.poll(() => others.getByText(`${company!.name}/新品部`).count()).toBe(0);
  await row(others, "司徒二").waitFor({ state: "detached" });

  // Who is deleted is no member any more.
  await press(own, "编辑成员信息");
  await press(own, "删除成员");
  await own.getByRole("alertdialog").getByRole("button", { name: "删除成员" }).click();
  await others.getByRole("heading", { name: "添加成员" }).waitFor();
  expect((await admin.control.members()).filter(({ name }) => name === "司徒二")).toEqual([]);
  // The server's list and the colleague's own search are checked separately, because the search
  // could still find a member whom the server no longer has.
  const { body: found } = await invokeFrom(colleague.mainWindow, "PartyManager.searchUsers", "司徒二");
  expect(found).toEqual([]);
});
