/*
 * Fills a space with many files and measures one folder of 10,000 in the running program: how long
 * it takes to open, how it scrolls and what memory its page holds. Openings are compared with the
 * bare service call, and scrolling with a plain page of equally many paragraphs in a separate
 * Chromium. The folder must be grown first, and the memory is read last, when the scrolling has
 * brought in all rows. Functions given to evaluate run inside the page and see nothing of this
 * module's constants.
 */
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { invokeFrom, newProfile, startNimbra, type Nimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";
import { countHoles, scrollDown, takePictures, watchFrames, type Strip } from "./scrolling";

const spaceName = "很多文件";
const fileCount = 10_000;
const folderName = `${fileCount} 个文件`;
const rounds = 11;
/**
 * Sets the height of the plain page's paragraphs and the scrolling distance: 10,000 rows make
 * 400,000 pixels. It has to agree with the height of the program's rows, or the two pages would
 * not scroll alike.
 */
const rowPixels = 40;
/** So long a finger is on the button at the least. */
const pressMs = 60;
/**
 * Only direct children count, so nothing nested deeper in the list is taken for a row.
 */
const rows = "#file_listContent > [role=row]";

/** A large folder as the member meets it: how soon it is there, and whether it keeps up with the wheel. */
export async function* measureBrowser(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  const bare = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    const { mainWindow: page } = nimbra;
    const folder = await growFolder(nimbra);
    yield* measureOpening(page, folder);
    const plain = await bare.newPage({ viewport: await page.evaluate("({ width: innerWidth, height: innerHeight })") });
    await plain.setContent(
      `<style>body { margin: 0 } p { margin: 0; height: ${rowPixels}px }</style>${"<p>报告.docx</p>".repeat(fileCount)}`,
    );
    yield* measureScrolling(page, plain);
    // The grid has to state the full number of rows before memory is read, or a half-read folder
    // would look cheaper than it is.
    await page.locator(`[role=grid][aria-rowcount="${fileCount}"]`).waitFor();
    yield { name: "  memory of the page with all rows read", value: await heldMegabytes(page), unit: "MB" };
  } finally {
    await bare.close();
    await nimbra.quit();
    await rm(profile, { recursive: true, force: true });
  }
}

type Folder = { readonly spaceId: string; readonly id: string };

/** It is in the store when this is done: what is measured is not the server. */
async function growFolder({ control, mainWindow: page }: Nimbra): Promise<Folder> {
  const [member] = await control.members();
  const spaceId = await control.addSpace(member?.vid ?? "", spaceName);
  await control.growFiles(spaceId, 10 * fileCount);
  // The page is loaded again after the growth, and the folder's row is then given up to two
  // minutes to appear.
  await page.reload();
  await openSpace(page);
  await rowOfFolder(page).waitFor({ timeout: 120_000 });
  // The folder's id is not known from growing it, so it is looked up by name in the listing of the
  // space's top level.
  const { body: top } = await invokeFrom(page, "FileListFetcher.listFileInDirByOrderTypeInLocalDB", spaceId, spaceId);
  const id = top?.fileList.find(({ name }) => name === folderName)?.file_id ?? "";
  await invokeFrom(page, "FileListFetcher.listFilesInDir", "", spaceId, id);
  return { spaceId, id };
}

const openSpace = (page: Page): Promise<void> => page.locator("#frameSidebar").getByText(spaceName, { exact: true }).click();
const rowOfFolder = (page: Page) => page.locator(rows, { has: page.getByText(folderName, { exact: true }) });

async function* measureOpening(page: Page, folder: Folder): AsyncGenerator<Figure> {
  const opened: number[] = [];
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    await page.evaluate(timeOpening, rows);
    // The delay lies between pressing and releasing the button. The dblclick event fires only
    // after the second release, so the presses are not in the measured time.
    await rowOfFolder(page).dblclick({ delay: pressMs });
    const openedMs = await page.evaluate<number>("opened");
    await sleep(500); // the server's answer has come
    const bareMs = await page.evaluate(timeBareCall, folder);
    // Back to the space, where the folder's row must be visible again before the next round can
    // double-click it.
    await openSpace(page);
    await rowOfFolder(page).waitFor();
    await sleep(500);
    if (round === 0) continue; // warms both up
    opened.push(openedMs);
    ratios.push(openedMs / bareMs);
  }
  yield { name: "folder of 10,000 files from the click to its first rows", value: median(opened), unit: "ms" };
  yield { name: "  against the bare service call for these rows", value: median(ratios), unit: "times", most: 2 };
}

/** Until a frame with the rows has been painted. The folder above has less of them. */
function timeOpening(selector: string): void {
  const around = globalThis as any;
  around.opened = new Promise<number>((resolve) => {
    const begin = ({ timeStamp }: { readonly timeStamp: number }): void => {
      const look = (): void => {
        // Fewer than ten rows are still those of the space above, so it goes on looking, frame by
        // frame. The timeout then lets the frame with the new rows be painted before the clock is
        // read.
        if (around.document.querySelectorAll(selector).length < 10) around.requestAnimationFrame(look);
        else setTimeout(() => resolve(performance.now() - timeStamp));
      };
      around.requestAnimationFrame(look);
    };
    around.addEventListener("dblclick", begin, { capture: true, once: true });
  });
}

/**
 * Asks the same local service over HTTP from inside the page, with the page's own token. Port and
 * form are made before the clock starts, and parsing the answer is still part of the time.
 */
async function timeBareCall({ spaceId, id }: Folder): Promise<number> {
  const { desktop } = globalThis as any;
  const { NODE_SVR_PORT: port } = await desktop.getGlobal("BaseController").getConfig();
  const body = new URLSearchParams({
    method: "FileListFetcher.listFileInDirByOrderType",
    params: JSON.stringify([spaceId, id, true, 0, 150, 1, true, false, true]),
    httpIpcToken: String(desktop.getGlobal("httpIpcToken")),
    requestTime: String(Date.now()),
  });
  const startedAt = performance.now();
  await (await fetch(`http://127.0.0.1:${port}/invoke`, { method: "POST", body })).json();
  return performance.now() - startedAt;
}

async function* measureScrolling(page: Page, plain: Page): AsyncGenerator<Figure> {
  let mostRows = 0;
  const whole = fileCount * rowPixels;
  // The slow pass covers a tenth, 40,000 pixels or about 10 seconds; the fast one covers all
  // 400,000 in about 13.
  for (const [speed, distance] of [
    [4_000, whole / 10], // the whole folder would take two minutes
    [30_000, whole],
  ] as const) {
    await openFolderAnew(page);
    const ours = await watchFrames(page, rows, () => scrollDown(page, distance, speed));
    await plain.evaluate(scrollToTop);
    // The same way at the same speed over plain paragraphs shows which long frames are the
    // browser's own.
    const bare = await watchFrames(plain, "p", () => scrollDown(plain, distance, speed));
    mostRows = Math.max(mostRows, ours.mostRows);

    // The folder is opened again because the first pass has already read rows. Pictures are taken
    // in a pass of their own, so that taking them doesn't slow the frames counted above.
    await openFolderAnew(page);
    const strip = await stripOfNames(page);
    const pictures = await takePictures(page, () => scrollDown(page, distance, speed));
    const name = `scrolling at ${speed.toLocaleString("en")} pixels a second`;
    // With 3 long frames here and 2 on the plain page the figure is 1, which is over the limit; it
    // is below zero if the plain page did worse.
    yield { name: `${name}, frames over 50 ms beyond a plain page's`, value: ours.long - bare.long, unit: "", most: 0 };
    yield {
      name: `  pictures with a hole, of ${pictures.length}`,
      value: await countHoles(plain, pictures, strip),
      unit: "",
      most: 0,
    };
  }
  yield { name: "  rows in the page, at most", value: mostRows, unit: "", most: 100 };
}

/** At its top and with its first rows alone: the others have to be read while it scrolls. */
async function openFolderAnew(page: Page): Promise<void> {
  await page.evaluate(scrollToTop);
  await sleep(100);
  await openSpace(page);
  await rowOfFolder(page).dblclick();
  // The eleventh row can only be one of the large folder, because the space above has fewer than
  // ten.
  await page.locator(rows).nth(10).waitFor();
  await sleep(1_000); // the server's answer has come
}

function scrollToTop(): void {
  const { document } = globalThis as any;
  // Serves both pages: the program scrolls its own list element, and the plain page, which has
  // none, scrolls the document.
  (document.querySelector("#file_viewAllContent") ?? document.scrollingElement).scrollTop = 0;
}

/** Where every row has the beginning of its name. */
async function stripOfNames(page: Page): Promise<Strip> {
  const [list, name] = await Promise.all([
    page.locator("#file_viewAllContent").boundingBox(),
    page.locator(`${rows} [data-name]`).first().boundingBox(),
  ]);
  if (!list || !name) throw new Error("the folder shows no rows");
  // As high as the visible list but only 60 pixels wide, from the left edge of the first name.
  // Rounded to whole pixels: x 212.6 becomes 212 and y 96.2 becomes 97, so it doesn't begin above
  // the list.
  return { x: Math.floor(name.x), y: Math.ceil(list.y), width: 60, height: Math.floor(list.height) };
}

async function heldMegabytes(page: Page): Promise<number> {
  const client = await page.context().newCDPSession(page);
  // Collecting first leaves out what is already garbage, so the figure tells what the page really
  // holds.
  await client.send("HeapProfiler.collectGarbage");
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await client.send("Runtime.getHeapUsage");
  // Adds the script heap, the embedder's heap and the backing storage of buffers, all in bytes;
  // 52,428,800 bytes give 50.
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 2 ** 20;
}
