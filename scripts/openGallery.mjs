import { chromium } from "playwright-core";
import { createServer } from "vite";

/** The page of all widgets, fresh from the sources, in a browser. */
export async function openGallery() {
  const server = await createServer({ logLevel: "error", server: { host: "127.0.0.1", fs: { allow: [process.cwd()] } } });
  await server.listen();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
  const page = await browser.newPage({ viewport: { width: 1080, height: 720 } });
  page.setDefaultTimeout(180_000); // the first page waits until all sources are read
  const failures = [];
  page.on("pageerror", (error) => failures.push(error));
  return {
    page,
    failures,
    /** Shows one sample, or the list of all. */
    async show(name = "", language = "zh-CN") {
      await page.goto(`${server.resolvedUrls.local[0]}pages/gallery/gallery.html?language=${language}&show=${name}`);
      await page.waitForFunction((spoken) => document.documentElement.lang === spoken, language);
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
