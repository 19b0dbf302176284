// Pictures of all widgets and dialogs in every language: dist/gallery/<language>/<name>.png.
// Words behind the command choose: a language (`en`) takes that one alone, any other word the samples whose names hold it.
import { mkdir } from "node:fs/promises";
import { openGallery } from "./openGallery.mjs";

const words = process.argv.slice(2);
const languages = ["zh-CN", "zh-TW", "en"];
const wanted = words.filter((word) => !languages.includes(word));
const spoken = wanted.length < words.length ? languages.filter((language) => words.includes(language)) : languages;
const isWanted = (name) => wanted.length === 0 || wanted.some((word) => name.includes(word));

const { page, failures, openPage, show, close } = await openGallery();
try {
  await show();
  const names = (await page.locator("[data-picture]").allTextContents()).filter(isWanted);
  // Most of a picture's time is waiting, so the languages go side by side.
  await Promise.all(spoken.map((language) => takePictures(names, language)));
} finally {
  await close();
}
console.log("pictures: dist/gallery");
if (failures.length > 0) throw new AggregateError(failures, failures.map((error) => error.stack).join("\n"));

async function takePictures(names, language) {
  const folder = `dist/gallery/${language}`;
  await mkdir(folder, { recursive: true });
  const own = await openPage();
  for (const name of names) {
    await show(name, language, own);
    await forceStates(own);
    await own.waitForTimeout(350); // everything has faded in
    await own.screenshot({ path: `${folder}/${name}.png` });
  }
}

/** Shows elements as if pointer or keyboard were at them. */
async function forceStates(page) {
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
