import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { build, preview } from "vite";

/** The page of all widgets, built anew from the sources, in a browser. */
export async function openGallery() {
  // From its hundreds of sources each picture would take seconds.
  const built = { mode: "gallery", logLevel: "error", build: { outDir: await mkdtemp(join(tmpdir(), "nb-gallery-")) } };
  await build(built);
  const server = await preview({ ...built, preview: { host: "127.0.0.1" } });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
  const failures = [];
  const openPage = async () => {
    const page = await browser.newPage({ viewport: { width: 1080, height: 720 } });
    page.on("pageerror", (error) => failures.push(error));
    return page;
  };
  const page = await openPage();
  return {
    page,
    failures,
    openPage,
    /** Shows one sample, or the list of all. */
    async show(name = "", language = "zh-CN", on = page) {
      await on.goto(`${server.resolvedUrls.local[0]}pages/gallery/gallery.html?language=${language}&show=${name}`);
      await on.waitForFunction((spoken) => document.documentElement.lang === spoken, language);
    },
    async close() {
      await browser.close();
      await server.close();
      await rm(built.build.outDir, { recursive: true, force: true });
    },
  };
}
