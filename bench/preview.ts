/*
 * Draws large pictures, puts them into the program by dropping them on its main window, and goes
 * through them with the arrow key in the preview. Each step is followed by the same picture in a
 * bare page that loads it straight from the folder, which gives a ratio for every round. Both
 * times are taken inside their page and end after the frame in which the decoded picture can be
 * painted. In the preview the listener has to be set before the key is pressed, and its result is
 * fetched afterwards.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { dropFiles, rowOf } from "../tests/filesOnView";
import { newProfile, pageNamed, startNimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

const pictures = 9;
const [width, height] = [4_000, 3_000];
const nameOf = (at: number): string => `照片 ${at}.jpg`;

/** The next picture of a folder, kept on this machine, as the arrow keys bring it. */
export async function* measurePreview(): AsyncGenerator<Figure> {
  const [profile, folder] = [await newProfile(), await mkdtemp(join(tmpdir(), "nimbra-pictures-"))];
  const nimbra = await startNimbra({ profile });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    const { mainWindow } = nimbra;
    const bare = await browser.newPage();
    // The page lies beside the pictures, so that their names alone are enough as addresses.
    await writeFile(join(folder, "index.html"), "<!doctype html><img style='width: 800px'>");
    await bare.goto(`file://${folder}/index.html`);
    const paths: string[] = [];
    for (let at = 0; at < pictures; at += 1) {
      paths.push(join(folder, nameOf(at)));
      // The picture is drawn in the browser and comes back as base64, because evaluate hands over
      // values that can be serialized and a string is one.
      await writeFile(paths[at] as string, Buffer.from(await bare.evaluate(draw, { at, width, height }), "base64"));
    }
    await dropFiles(mainWindow, paths);
    await rowOf(mainWindow, nameOf(pictures - 1))
      .getByLabel("文件已同步到最新版本")
      .waitFor({ timeout: 120_000 });
    await rowOf(mainWindow, nameOf(0)).click();
    await mainWindow.keyboard.press("Space");
    const preview = await pageNamed(nimbra.browser, "preview.html");
    await preview.getByRole("heading", { name: nameOf(0) }).waitFor();

    const [ours, ratios]: [number[], number[]] = [[], []];
    // Picture 0 is on view already, so the steps lead to 1 up to 8. The first is dropped, which
    // leaves seven values.
    for (let at = 1; at < pictures; at += 1) {
      await sleep(1_000); // as long as somebody looks at a picture
      const shownMs = await goOn(preview);
      const bareMs = await bare.evaluate(showPlainly, nameOf(at));
      if (at === 1) continue; // warms both up
      ours.push(shownMs);
      ratios.push(shownMs / bareMs);
    }
    yield { name: "next picture of 12 megapixels from the key until it stands", value: median(ours), unit: "ms" };
    yield { name: "  against a bare page that loads the same file", value: median(ratios), unit: "times", most: 1.3 };
  } finally {
    await browser.close();
    await nimbra.quit();
    for (const used of [profile, folder]) await rm(used, { recursive: true, force: true });
  }
}

async function goOn(preview: Page): Promise<number> {
  // The order matters: the listener must be there before the key. timeNext leaves its promise in
  // the page as "shown", and the last evaluate waits until that is fulfilled.
  await preview.evaluate(timeNext);
  await preview.keyboard.press("ArrowRight");
  return preview.evaluate<number>("shown");
}

/** From the key until a frame with all of the next picture has been painted. */
function timeNext(): void {
  const around = globalThis as any;
  const find = (): any => around.document.querySelector(".nb_previewImage_box img");
  // Kept to tell the next picture from the one that is still on view when the key is pressed.
  const before: string = find()?.src;
  around.shown = new Promise<number>((resolve) => {
    const begin = ({ timeStamp }: { readonly timeStamp: number }): void => {
      const look = async (): Promise<void> => {
        const image = find();
        if (!image?.src || image.src === before) return;
        await image.decode();
        // Has to agree with the width above; written out because this function runs in the page
        // and cannot see the constants of this module. After a smaller picture the observer stays
        // on, and the next change looks again.
        if (image.naturalWidth !== 4_000) return; // a small one stands there until then
        changes.disconnect();
        around.requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
      };
      // At once, as the bare page does: to look with each frame would cost us one.
      const changes = new around.MutationObserver(look);
      // Takes in both ways a picture can change: a new src on the same element, or a new element
      // in its place.
      changes.observe(around.document, { subtree: true, childList: true, attributeFilter: ["src"] });
    };
    around.addEventListener("keydown", begin, { capture: true, once: true });
  });
}

async function showPlainly(name: string): Promise<number> {
  const around = globalThis as any;
  const startedAt = performance.now();
  const image = around.document.querySelector("img");
  // The names hold a space and Chinese signs, which have to be encoded in an address.
  image.src = encodeURIComponent(name);
  await image.decode();
  // Ends like the preview does, in a task after the frame callback, so that both times cover the
  // same stretch.
  await new Promise((resolve) => around.requestAnimationFrame(() => setTimeout(resolve)));
  return performance.now() - startedAt;
}

/** As full of detail as a photo. */
async function draw(picture: { readonly at: number; readonly width: number; readonly height: number }): Promise<string> {
  const around = globalThis as any;
  const canvas = new around.OffscreenCanvas(picture.width, picture.height);
  const context = canvas.getContext("2d");
  for (let spot = 0; spot < 20_000; spot += 1) {
    // Hue and lightness change with each spot, and the number of the picture shifts the hue: spot
    // 100 of picture 1 gets (700 + 40) % 360 = 20 and a lightness of 30%.
    context.fillStyle = `hsl(${(spot * 7 + picture.at * 40) % 360} 50% ${30 + (spot % 50)}%)`;
    context.fillRect(Math.random() * picture.width, Math.random() * picture.height, 120, 80);
  }
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 })).arrayBuffer());
  let text = "";
  // In pieces, since each byte becomes an argument of its own and the bytes of a whole picture
  // could be more than one call can take.
  for (let at = 0; at < bytes.length; at += 32_768) text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
  return around.btoa(text);
}
