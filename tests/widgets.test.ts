/*
 * Drives the widgets in a real browser through Playwright, with true pointer and key events. One
 * gallery is opened before the first test and shared by all: each test calls `show` to bring up
 * its scene, acts on the one page, then reads focus, roles, places or text back from it. What a
 * test changes on the page itself, such as the size of the viewport, it has to put back for those
 * after it. Failures that the gallery gathers on the way are judged once, at the very end.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openGallery, type OpenGallery } from "../scripts/openGallery.mjs";

// What only a browser shows: places, the way of the keyboard, and which click belongs to whom.

let gallery: OpenGallery;
// `void` drops the value of the assignment, so that the hook hands nothing back to Vitest.
beforeAll(async () => void (gallery = await openGallery()));
// If opening failed, `gallery` is still undefined: closing is passed over, and the comparison with
// an empty list fails as well. The list is read after closing, not before.
afterAll(async () => {
  await gallery?.close();
  expect(gallery?.failures).toEqual([]);
});

/**
 * Playwright waits here until some element has the focus, so a lost focus shows as a timeout, not
 * as undefined. An input field has no text content and gives an empty string.
 */
const focused = async (): Promise<string | undefined> => (await gallery.page.locator(":focus").textContent())?.trim();

/**
 * Keys go one after another, and only the focus after the last one is returned; with no keys it
 * just reads the focus.
 */
async function press(...keys: readonly string[]): Promise<string | undefined> {
  for (const key of keys) await gallery.page.keyboard.press(key);
  return focused();
}

test("a context menu outlives the click that opens it, moves with the next one, and goes with a click elsewhere", async () => {
  const { page, show } = gallery;
  await show("page");
  const menu = page.locator("#vlContext");
  // The place is measured between press and release, so the menu has to be there already while the
  // button is down. The release must then neither close it nor leave a second one beside it.
  const at = async (x: number, y: number): Promise<void> => {
    await page.mouse.move(x, y);
    await page.mouse.down({ button: "right" });
    expect(await menu.boundingBox()).toMatchObject({ x, y });
    await page.mouse.up({ button: "right" });
    expect(await menu.count()).toBe(1);
  };
  await at(400, 200);
  await at(300, 460);
  await page.mouse.click(300, 100);
  await expect.poll(() => menu.count()).toBe(0);

  // In a window 200 high the menu is cut to 180 and starts at 10, which leaves 10 free above and
  // below. The old size comes back afterwards, since later tests click at fixed places.
  await page.setViewportSize({ width: 500, height: 200 });
  await page.mouse.click(300, 150, { button: "right" });
  expect(await menu.boundingBox()).toMatchObject({ y: 10, height: 180 });
  await page.setViewportSize({ width: 1080, height: 720 });
});

test("a picture grows around the pointer, and follows the hand", async () => {
  const { page, show } = gallery;
  await show("preview-picture");
  const box = page.locator(".nb_previewImage_box");
  await box.locator("img").waitFor();
  // Tells which spot of the picture lies under a point, as shares of its width and height: 0.5 and
  // 0.5 are the middle at any size. Rounding to three places swallows the small errors of layout.
  const shareAt = async (x: number, y: number): Promise<readonly number[]> => {
    const { x: left, y: top, width, height } = (await box.boundingBox()) ?? { x: 0, y: 0, width: 1, height: 1 };
    return [(x - left) / width, (y - top) / height].map((share) => Math.round(share * 1000) / 1000);
  };
  const below = await shareAt(540, 330);
  await page.mouse.move(540, 330);
  // A negative delta turns the wheel upwards, which enlarges. The same share before and after
  // means that the picture grew around the pointer and not around its middle.
  for (let notch = 0; notch < 8; notch++) await page.mouse.wheel(0, -120);
  await expect.poll(async () => (await box.boundingBox())?.width).toBeGreaterThan(3_000);
  expect(await shareAt(540, 330)).toEqual(below);
  await page.mouse.down();
  // The drag goes 40 to the right and 30 down, so the spot that lay under 540, 330 must now lie
  // under 580, 360. The further move comes after the release and must not pull the picture along.
  await page.mouse.move(580, 360, { steps: 4 });
  await page.mouse.up();
  await page.mouse.move(500, 500);
  expect(await shareAt(580, 360)).toEqual(below);
});

test("the keyboard goes through a menu and its child, into the question that it asks, and back to where it was", async () => {
  const { page, show } = gallery;
  await show("page");
  const row = page.locator("[tabindex='0']").nth(2);
  await row.click({ button: "right" });

  // End goes to the last entry and two steps up lead to the one with a child menu. ArrowRight
  // enters the child, ArrowLeft returns to the entry that it belongs to.
  expect(await press("End", "ArrowUp", "ArrowUp")).toBe("上传");
  expect(await press("ArrowRight", "ArrowDown")).toBe("文件夹");
  expect(await press("ArrowLeft")).toBe("上传");
  expect(await press("End", "Enter")).toBe("确定");
  // Three steps lead back to the same button while one step backwards leads to another: the focus
  // goes round among three stops and never leaves the question.
  expect(await press("Tab", "Tab", "Tab")).toBe("确定"); // round and round
  expect(await press("Shift+Tab")).toBe("取消");
  await press("Enter");
  await expect.poll(() => page.locator(".nb_note").textContent()).toBe("cancel");
  // `and` asks for one element that is both the row and the focused one, so a count of 1 means
  // that the focus is back where the menu was opened.
  expect(await row.and(page.locator(":focus")).count()).toBe(1);
});

test("a menu that opens by key below a resting pointer begins with its first entry, and follows the pointer once that moves", async () => {
  const { page, show } = gallery;
  await show("page");
  const row = page.locator("[tabindex='0']").nth(2);
  const openMenu = async (): Promise<readonly string[]> => {
    await row.click();
    await page.keyboard.press("ContextMenu");
    const menu = page.getByRole("menu");
    await menu.waitFor();
    return menu.getByRole("menuitem").allTextContents();
  };
  // The first opening only serves to learn the entries and where the last one lies. The second has
  // to open at the same place, or the pointer would not rest on that entry.
  const entries = await openMenu();
  const last = (await page.getByRole("menuitem").last().boundingBox()) ?? { x: 0, y: 0 };
  await page.keyboard.press("Escape");

  const rest = { x: last.x + 20, y: last.y + 10 };
  // Focus is set without a click, because a click would carry the pointer away; the pointer is put
  // in place before the menu exists.
  await row.focus();
  await page.mouse.move(rest.x, rest.y);
  await page.keyboard.press("ContextMenu");
  // A browser also reports a pointer as entering when something appears below it. That must not
  // take the focus from the first entry; only the real move of two pixels further down may.
  await expect.poll(focused).toBe(entries[0]?.trim());
  expect(await press("ArrowDown")).toBe(entries[1]?.trim());
  await page.mouse.move(rest.x + 2, rest.y);
  await expect.poll(focused).toBe(entries.at(-1)?.trim());
});

test("Esc closes the menu in a dialog, then the question above it, and leaves the dialog", async () => {
  const { page, show } = gallery;
  await show("dialog");
  const toggle = page.getByRole("button", { name: "权限" });
  await toggle.click();
  await expect.poll(() => page.getByRole("menuitemradio", { name: "可编辑" }).getAttribute("aria-checked")).toBe("true");
  // Choosing an entry closes the menu and returns the focus to its button, so the next Enter opens
  // it again without a click.
  await press("ArrowDown", "ArrowDown", "Enter");
  expect(await focused()).toBe("权限 1");

  await press("Enter", "Escape");
  expect(await focused()).toBe("权限 1");
  await page.getByRole("button", { name: "移除成员" }).click();
  // Two presses for one question: it is gone after them, and the dialog below still stands.
  await press("Escape", "Escape");
  expect(await page.getByRole("alertdialog").count()).toBe(0);
  expect(await page.getByRole("dialog").count()).toBe(1);
});

test("below a question the title bar still moves the window, and the window's buttons work", async () => {
  const { page, show } = gallery;
  await show("question");
  await page.getByRole("alertdialog").waitFor();
  // The mask above the page would keep the title bar from being dragged, so it has to become a
  // drag region itself where the pointer is. Its style tells which it is after the click.
  const movesWindowAt = async (x: number, y: number): Promise<boolean> => {
    await page.mouse.click(x, y);
    return /app-region: drag/.test((await page.locator(".nb_mask").getAttribute("style")) ?? "");
  };
  // The calls run in this order, so the second one also shows that the mask gives the drag region
  // up again lower down.
  expect([await movesWindowAt(600, 20), await movesWindowAt(600, 600)]).toEqual([true, false]);
  // Playwright clicks only what would really receive the click and otherwise keeps trying; the
  // short limit makes a covered button fail soon.
  await page.getByRole("button", { name: "最大化" }).click({ timeout: 2_000 });
  expect(await page.getByRole("button", { name: "向下还原" }).count()).toBe(1);
});

test("a list of values opens at the chosen one, takes it by its first letters, and gives the keyboard back to the field", async () => {
  const { page, show } = gallery;
  await show("fields-at-work");
  const field = page.getByRole("combobox", { name: "名称" });
  await field.click();
  expect(await focused()).toBe("Lettrio");
  expect(await press("ArrowDown")).toBe("Gridda");
  // Letters typed in quick succession count as one beginning: "p" and "o" together look for "po".
  expect(await press("p", "o")).toBe("Pollaro");
  await press("Enter");
  expect(await field.and(page.locator(":focus")).textContent()).toContain("Pollaro");
  // Home moves the focus to another value, but only Enter takes one: after Escape the field still
  // shows Pollaro.
  await press("ArrowDown", "Home", "Escape");
  expect(await field.and(page.locator(":focus")).textContent()).toContain("Pollaro");
});

test("a list that opens in a popover leaves that open, and a press elsewhere closes it", async () => {
  const { page, show } = gallery;
  await show("fields-at-work");
  const button = page.getByRole("button", { name: "标签" });
  const popover = page.getByRole("dialog", { name: "标签" });
  await button.click();
  await popover.getByRole("combobox").click();
  // The click on an option must not count as a press outside the popover, which would close both.
  await page.getByRole("option", { name: "Gridda" }).click();
  expect(await popover.getByRole("combobox").textContent()).toContain("Gridda");
  await popover.getByRole("button", { name: "包装" }).click();
  expect(await popover.getByRole("button", { pressed: true }).allTextContents()).toEqual(["试产", "包装"]);
  expect(await press("Tab", "Tab", "Tab", "Tab")).toBe("包装"); // round and round
  // The popover's own button has to close it. If the press closed it as one from outside, the
  // click that follows would open it again.
  await button.click();
  expect(await popover.count()).toBe(0);
  await button.click();
  await page.mouse.click(500, 600);
  await expect.poll(() => popover.count()).toBe(0);
});

test("while suggestions are open every letter goes into the text, the arrow keys go through them, and Enter takes one", async () => {
  const { page, show } = gallery;
  await show("fields-at-work");
  const field = page.getByRole("textbox", { name: "搜索" });
  await field.click();
  await page.keyboard.type("Anna Müller", { delay: 5 });
  expect(await field.inputValue()).toBe("Anna Müller");
  const marked = page.getByRole("option", { selected: true });
  // The focus stays in the text field, so the marked suggestion is made known by its id alone;
  // both must name the same option.
  expect(await marked.getAttribute("id")).toBe(await field.getAttribute("aria-activedescendant"));
  // The way goes round: up leads to the entry that shows everything, the first step down comes
  // back, and the second goes one further.
  await page.keyboard.press("ArrowUp");
  expect(await marked.textContent()).toBe("查看全部");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  expect(await page.locator("output").textContent()).toBe("2");
  expect(await field.and(page.locator(":focus")).count()).toBe(1);
});

test("a date is chosen by keys alone, and Esc leaves it as it was", async () => {
  const { page, show } = gallery;
  await show("fields-at-work");
  const field = page.getByRole("combobox", { name: "时间" });
  await field.focus();
  expect(await press("Enter")).toBe("26");
  // From 26 June a step down adds seven days, which is 3 July, and a step left makes it the 2nd.
  // PageUp then returns to June.
  expect(await press("ArrowDown", "ArrowLeft")).toBe("2"); // of July
  expect(await press("PageUp", "Home")).toBe("1");
  expect(await press("Tab", "ArrowDown")).toBe("15:45");
  await press("Tab", "Tab", "Enter");
  expect(await field.and(page.locator(":focus")).textContent()).toContain("2026-06-01 15:45");
  // The step down would lead to another day, but Escape drops it, and the field keeps what was
  // confirmed before.
  await press("Enter", "ArrowDown", "Escape");
  expect(await field.textContent()).toContain("2026-06-01 15:45");
});

test("the arrow keys choose among choices, and the tab key passes them by", async () => {
  const { page, show } = gallery;
  await show("rows");
  await page.getByRole("radio", { name: "列表" }).focus();
  // The arrow key moves and chooses in one step. Tab then leaves the whole group instead of
  // stopping at its other choices.
  await page.keyboard.press("ArrowRight");
  expect(await page.getByRole("radio", { name: "图标" }).getAttribute("aria-checked")).toBe("true");
  await page.keyboard.press("Tab");
  expect(await press("Tab", "ArrowDown")).toBe("个人信息");
  expect(await page.getByRole("tab", { selected: true }).textContent()).toBe("个人信息");
});

test("a click anywhere on a row chooses it, also on the text at its end; a checkbox there keeps its own", async () => {
  const { page, show } = gallery;
  await show("rows");
  const row = page.getByRole("listitem").nth(1);
  const box = row.getByRole("checkbox");
  const title = row.getByRole("button", { name: "陈思远" });
  await box.click();
  expect([await box.getAttribute("aria-checked"), await title.getAttribute("aria-current")]).toEqual(["true", null]);
  const { x, y } = (await box.boundingBox()) ?? { x: 0, y: 0 };
  // A point 16 to the left of the checkbox lies on the text at the row's end. It chooses the row,
  // and the tick set before must stay.
  await page.mouse.click(x - 16, y + 8);
  expect([await box.getAttribute("aria-checked"), await title.getAttribute("aria-current")]).toEqual(["true", "true"]);
});

test("a department of 10,000 members opens at once, and the keyboard goes through it", async () => {
  const { page, show } = gallery;
  await show("people");
  const rows = page.locator("[role='treeitem']");
  const tree = page.getByRole("tree");
  // The browser stops at the lower end, however far the number goes. Only rows near the view exist
  // in the page, so the department has to be scrolled to before it can be found.
  await tree.evaluate((element) => element.scrollTo(0, 1e6));
  await page.getByRole("treeitem", { name: "一万人" }).click();
  // 10,000 rows of 40 pixels make 400,000: the list has its full height, though fewer than 60 rows
  // are really there.
  await expect.poll(() => tree.evaluate((element) => element.scrollHeight)).toBeGreaterThan(400_000);
  expect(await rows.count()).toBeLessThan(60);

  expect(await press("ArrowDown")).toContain("第 0 人");
  await tree.evaluate((element) => element.scrollTo(0, 0));
  await expect.poll(() => page.getByRole("treeitem", { name: "终端产品部" }).count()).toBe(1);
  expect(await press("ArrowDown", "ArrowDown")).toContain("第 2 人"); // from where the focus is, though it has left the view
  await press("Space");
  await expect.poll(() => page.locator(":focus [role='checkbox']").getAttribute("aria-checked")).toBe("true");
});

test("a server's notice runs nothing, covers nothing but its place, and its links leave the page alone", async () => {
  const { page, show } = gallery;
  await show("notice-banner");
  // `open` is replaced by one that only notes the addresses, so no window opens and the clicks can
  // be counted: of five, two may lead anywhere.
  await page.evaluate(() => {
    const opened: unknown[] = [];
    Object.assign(globalThis, { opened, open: (address: string) => void opened.push(address) });
  });
  const address = page.url();
  for (const link of ["h3", "#script", "#own", "#plain", "#ofPage"]) await page.locator(link).click();
  expect(await page.evaluate(() => ["opened", "isHacked"].map((name) => Reflect.get(globalThis, name)))).toEqual([
    ["https://drive.test/news?a=1&task_id=7", "https://drive.test/help"],
    undefined,
  ]);
  expect(page.url()).toBe(address);
  expect(await page.locator(".nb_serverMarkup input").count()).toBe(0);
  expect(await page.locator(".nb_serverMarkup > div").boundingBox()).toMatchObject({ y: 13, height: 72 });
});

test("people are picked by keyboard alone, and the pointer leaves it on the row that it has ticked", async () => {
  const { page, show } = gallery;
  await show("people-picker");
  const chosen = (): Promise<string[]> => page.locator(".nb_contactSelector_chosen li .nb_ellipsis").allTextContents();
  await page.getByRole("treeitem", { name: "硬件工程部" }).waitFor();
  expect(await press("ArrowDown")).toBe("澄屿精工科技有限公司");
  expect(await press("ArrowDown", "ArrowDown", "Enter")).toContain("Erik Lindqvist");
  expect(await press("ArrowUp", "ArrowUp", "ArrowUp")).toBe(""); // the search box
  await page.keyboard.type("晓");
  await page.getByRole("treeitem", { name: "陈晓" }).waitFor();
  await press("Enter");
  // Those picked now stand behind the three that come first, which makes five in all.
  expect((await chosen()).slice(3)).toEqual(["Erik Lindqvist(林瑞克)", "陈晓"]);

  await page.getByRole("checkbox", { name: "测试组" }).click();
  expect(await press("ArrowDown")).toBe("硬件工程部");
  expect(await press("ArrowRight")).toBe("硬件工程部");
  await page.getByRole("treeitem", { name: "陈列与展陈组" }).waitFor();
  expect(await press("ArrowDown")).toBe("陈列与展陈组");
  // Five were chosen before the click on the group's checkbox, and four are left after it. Walking
  // on by keys changes nothing in that.
  expect(await chosen()).toHaveLength(4);
  await page.getByRole("heading").click();
  expect(await press("ArrowDown")).toBe("澄屿精工科技有限公司");
  await page.keyboard.press("Escape");
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
});

test("messages stay where the member reads them: older ones come above, new ones below, and tips lead to both", async () => {
  const { page, show } = gallery;
  await show("messages-many");
  const list = page.locator(".nb_notifyCenter_list");
  const tip = page.locator(".nb_notifyCenter_tip");
  /** The first message that shows, and how far it is from the upper edge. */
  const place = (): Promise<string> =>
    list.evaluate((box: any) => {
      // The text lies in the shadow root of each message, where a selector from outside does not
      // reach. "40 0" reads: message 40, exactly at the upper edge.
      const top = box.getBoundingClientRect().top;
      const row = [...box.querySelectorAll("li")].find((one) => one.getBoundingClientRect().top >= top);
      const [, text] = row.querySelector(".nb_serverMarkup > div").shadowRoot.childNodes; // after the style
      return `${text.textContent} ${Math.round(row.getBoundingClientRect().top - top)}`;
    });
  const push = (msg_id: string): Promise<void> =>
    page.evaluate((id) => {
      const notice = { notify_type: 20011, msg_detail: JSON.stringify({ msg_id: id }) };
      (globalThis as any).desktop.emit("receiveNotifyCenterNoticeInfo", notice);
    }, msg_id);

  expect(await tip.innerText()).toBe("50 条新消息");
  await tip.click();
  // Messages 40 to 89 are the 50 new ones, so the tip leads to the first of them.
  await expect.poll(place).toBe("40 0");
  await expect.poll(() => tip.count()).toBe(0);

  await push("a");
  await expect.poll(() => tip.allInnerTexts()).toEqual(["1 条新消息"]);
  expect(await place()).toBe("40 0");

  await list.focus();
  await page.keyboard.press("Home");
  // The 90 messages and the pushed one make 91. Older ones were put in above message 20, and the
  // list must be scrolled by their height to keep it at the edge.
  await expect.poll(() => list.locator("li").count()).toBe(91);
  expect(await place()).toBe("20 0");

  await tip.click();
  await expect.poll(() => tip.count()).toBe(0);
  // This time the list stands at its end, so it follows the new message and shows no tip. Less
  // than 2 pixels allows for fractions in scrolling.
  await push("b");
  await expect.poll(() => list.evaluate((box: any) => box.scrollHeight - box.clientHeight - box.scrollTop)).toBeLessThan(2);
  await expect.poll(() => list.locator("li").last().innerText()).toContain("刚刚");
  expect(await tip.count()).toBe(0);

  await show("messages-thousands");
  await tip.click();
  await expect.poll(place).toBe("1000 0");
  expect(await list.locator("time").count()).toBeLessThan(100);
});

test("a widget's own colours count, not those of the ground below it: tips can be read", async () => {
  const { page, show } = gallery;
  await show("tool-tips");
  await page.getByRole("tooltip").first().waitFor();
  expect(await page.evaluate("getComputedStyle(document.querySelector('[role=tooltip]')).color")).toBe("rgb(255, 255, 255)");
});
