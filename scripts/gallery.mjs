// Pictures of all widgets and dialogs in every language: dist/gallery/<language>/<name>.png.
// Words behind the command choose those whose names hold one of them.
import { mkdir } from "node:fs/promises";
import { openGallery } from "./openGallery.mjs";

const wanted = process.argv.slice(2);
const isWanted = (name) => wanted.length === 0 || wanted.some((word) => name.includes(word));

const { page, failures, show, close } = await openGallery();
try {
  for (const language of ["zh-CN", "zh-TW", "en"]) {
    const folder = `dist/gallery/${language}`;
    await mkdir(folder, { recursive: true });
    await show("", language);
    const names = await page.locator("[data-picture]").allTextContents();
    for (const name of names.filter(isWanted)) {
      await show(name, language);
      await forceStates();
      await page.waitForTimeout(350); // everything has faded in
      await page.screenshot({ path: `${folder}/${name}.png` });
    }
  }
} finally {
  await close();
}
console.log("pictures: dist/gallery");
if (failures.length > 0) throw new AggregateError(failures, failures.map((error) => error.stack).join("\n"));

/** Shows elements as if pointer or keyboard were at them. */
async function forceStates() {
  const session = await page.context().newCDPSession(page);
  await session.send("DOM.enable");
  await session.send("CSS.enable");
  const { root } = await session.send("DOM.getDocument");
  for (const state of ["hover", "active", "focus", "focus-visible"]) {
    const mark = `[data-state="${state}"]`;
    // A label's field has the keyboard in its place.
    const selector = state.startsWith("focus") ? `${mark}:not(label), label${mark} input` : mark;
    const { nodeIds } = await session.send("DOM.querySelectorAll", { nodeId: root.nodeId, selector });
    const forcedPseudoClasses = state === "active" ? ["hover", "active"] : [state];
    for (const nodeId of nodeIds) await session.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses });
  }
}
