/*
 * Opens a board in the running program by a link and gives tests the posts on view. A board
 * without posts would never count as open.
 */
import type { Locator, Page } from "playwright-core";
import { pageNamed, type Nimbra } from "./nimbra";

export const postsOf = (page: Page): Locator => page.locator("#post_list .blackboard_post");

/** As a click on a message in Halyx does. */
export async function openBoard({ browser, control }: Pick<Nimbra, "browser" | "control">, blackboardId: string): Promise<Page> {
  const schema = `chalkra://public.action/locationblackboard?${new URLSearchParams({ type: "1", blackboardId })}`;
  await control.sendFromHalyx("halyx_locationBlackboard", { data: { schema } });
  const page = await pageNamed(browser, "blackboard.html");
  await postsOf(page).first().waitFor();
  const welcome = page.getByRole("button", { name: "开始使用" }); // the first time
  // isVisible answers at once instead of waiting, so later visits simply go on.
  if (await welcome.isVisible()) await welcome.click();
  return page;
}
