/*
 * Times how long an online document takes from the wish until its text stands, in a window of the
 * program and in a plain browser window. Fresh documents are made first; each is then opened both
 * ways in turn, so that the two medians rest on the same pages. Both ways end in the same wait for
 * the mark that the page sets, and they count in milliseconds since the epoch, so a time from one
 * process can be taken from a time of another.
 */
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Browser, type BrowserContext, type Frame } from "playwright-core";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { documentAddressOf } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { documentIdOf } from "../standins/company/entryFacts";
import { browserOf, invokeFrom, newProfile, startNimbra, type Nimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

/**
 * The first round is not counted, so ten rounds leave nine values and the median is a measured
 * one.
 */
const rounds = 10;

type Wanted = { readonly id: string; readonly url: string; readonly name: string };

/** An online document as the member meets it, when another one has been open before. */
export async function* measureDocuments(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  const bare = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    const documents = await makeDocuments(nimbra);
    const plain = await bare.newContext({ ignoreHTTPSErrors: true });
    const [ours, bareTimes]: [number[], number[]] = [[], []];
    for (const [round, document] of documents.entries()) {
      const openedMs = await openInWindow(nimbra, document);
      // This has to come after the first openInWindow: the browser that holds these cookies runs
      // only from then on. The context keeps them for the later rounds.
      if (round === 0) await plain.addCookies(await documentCookies(profile)); // signed in as the windows are
      const bareMs = await openPlainly(plain, document);
      await sleep(500); // nobody opens documents in a burst
      if (round === 0) continue; // the first starts the browser of all documents
      ours.push(openedMs);
      bareTimes.push(bareMs);
    }
    yield { name: "a further document from the wish to its text, median", value: median(ours), unit: "ms" };
    yield { name: "  the same page in a window of the browser alone", value: median(bareTimes), unit: "ms" };
    // One median divided by the other: 300 ms against 250 ms gives 1.2, which is within the aim.
    yield { name: "  the one against the other", value: median(ours) / median(bareTimes), unit: "times", most: 1.5 };
  } finally {
    await bare.close();
    await nimbra.quit();
    // Comes last, when the program that works in this folder has been told to quit.
    await rm(profile, { recursive: true, force: true });
  }
}

async function makeDocuments({ control, mainWindow }: Nimbra): Promise<Wanted[]> {
  const { vid } = await control.halyx();
  const { body: server } = await invokeFrom(mainWindow, "RestManager.getAdminServerConfigExport");
  const documents: Wanted[] = [];
  for (let at = 0; at < rounds; at += 1) {
    const name = `文档 ${at}`;
    const fileId = await control.addFile(vid, `d.${vid}.c`, name, { kind: EntryType.kEntryWordV2 });
    // Takes what follows the last dot: "i.12.345" gives "345". A file id without a dot would be
    // used whole, as lastIndexOf then gives -1.
    const id = documentIdOf(EntryType.kEntryWordV2, fileId.slice(fileId.lastIndexOf(".") + 1));
    await control.editDocument(vid, id, "本周完成了接口联调和两轮测试。\n".repeat(200));
    documents.push({ id, name, url: documentAddressOf(server.url, { page: "document", kind: "word", id }) });
  }
  return documents;
}

async function openInWindow({ mainWindow, profile }: Nimbra, document: Wanted): Promise<number> {
  // The clock is read inside the window, right before the call, so the way from this process to
  // the window is not counted. The opening is not awaited: the search for the frame starts while
  // it is still going on.
  const wishedAt = await mainWindow.evaluate((wanted) => {
    const at = performance.timeOrigin + performance.now();
    const { LettrioSchemaProtocolController: documents } = (globalThis as any).desktop.getGlobal("mainProcessModule");
    void documents.openlettrio(wanted);
    return at;
  }, document);
  const browser = await browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);
  const frame = await frameWith(browser, document.id);
  const textAt = await textTimeOf(frame);
  await frame.page().close();
  await browser.close();
  return textAt - wishedAt;
}

/** Other windows of the kind wait, unseen, for later documents. */
async function frameWith(browser: Browser, id: string): Promise<Frame> {
  // Looks through the frames of every page, as the document may stand in an inner one. The pause
  // between two looks does not enter the figure, because the page itself has noted when its text
  // came.
  for (;;) {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const frame = pages.flatMap((page) => page.frames()).find((one) => one.url().includes(id));
    if (frame) return frame;
    await sleep(5);
  }
}

async function openPlainly(context: BrowserContext, { url }: Wanted): Promise<number> {
  const wishedAt = Date.now();
  const page = await context.newPage();
  await page.goto(url);
  const textAt = await textTimeOf(page.mainFrame());
  await page.close();
  return textAt - wishedAt;
}

/** The page notes when its text stands. */
async function textTimeOf(frame: Frame): Promise<number> {
  for (;;) {
    // The mark counts from the page's own start, so the origin is added. With a wish at 1,000,000,
    // a page begun at 1,000,120 and a mark at 300, the text came at 1,000,420, after 420 ms.
    // Before the mark is set the result is undefined and the loop asks again.
    const atMs = await frame.evaluate(() => {
      const [mark] = performance.getEntriesByName("text");
      return mark && performance.timeOrigin + mark.startTime;
    });
    if (atMs !== undefined) return atMs;
    await sleep(20);
  }
}

async function documentCookies(profile: string) {
  const browser = await browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);
  // Without a context the list is empty, and the plain window is then opened without cookies.
  const cookies = (await browser.contexts()[0]?.cookies()) ?? [];
  await browser.close();
  return cookies;
}
