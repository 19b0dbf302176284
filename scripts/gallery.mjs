// Pictures of all widgets and dialogs in every language: dist/gallery/<language>/<name>.png.
//   npm run gallery                 all of them
//   npm run gallery -- menu note    those with such a name
//   npm run gallery -- --serve      none, but the page itself, for a browser
import { mkdir } from "node:fs/promises";
import { chromium } from "playwright-core";
import { createServer } from "vite";

const wanted = process.argv.slice(2);
const server = await createServer({ server: { host: "127.0.0.1", fs: { allow: [process.cwd()] } } });
await server.listen();
const address = `${server.resolvedUrls.local[0]}pages/gallery/gallery.html`;

if (wanted.includes("--serve")) console.log(address);
else {
  await takePictures();
  await server.close();
}

async function takePictures() {
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
  const page = await browser.newPage({ viewport: { width: 1080, height: 720 } });
  const failures = [];
  page.on("pageerror", (error) => failures.push(error));

  for (const language of ["zh-CN", "zh-TW", "en"]) {
    const folder = `dist/gallery/${language}`;
    await mkdir(folder, { recursive: true });
    await page.goto(`${address}?language=${language}`);
    const names = await page.locator("[data-picture]").allTextContents();
    for (const name of names.filter((one) => wanted.length === 0 || wanted.some((part) => one.includes(part)))) {
      await page.goto(`${address}?language=${language}&show=${name}`);
      await page.waitForFunction((spoken) => document.documentElement.lang === spoken, language);
      await forceStates(page);
      await page.waitForTimeout(350); // everything has faded in
      await page.screenshot({ path: `${folder}/${name}.png` });
    }
  }
  await browser.close();
  if (failures.length > 0) throw new AggregateError(failures, failures.map((error) => error.stack).join("\n"));
}

/** Shows elements as if pointer or keyboard were at them. */
async function forceStates(page) {
  const session = await page.context().newCDPSession(page);
  await session.send("DOM.enable");
  await session.send("CSS.enable");
  const { root } = await session.send("DOM.getDocument");
  for (const state of ["hover", "active", "focus-visible"]) {
    const { nodeIds } = await session.send("DOM.querySelectorAll", { nodeId: root.nodeId, selector: `[data-state="${state}"]` });
    const forcedPseudoClasses = state === "active" ? ["hover", "active"] : [state];
    for (const nodeId of nodeIds) await session.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses });
  }
}
