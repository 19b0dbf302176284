/*
 * Grows one board to thousands of posts and measures it in the running program. First it switches
 * back and forth between two boards and times each opening against a bare service call plus plain
 * paragraphs in an ordinary Chromium page. Then it turns the wheel upwards until the first post is
 * there, while a watcher inside the page looks at every frame. Functions handed to evaluate run in
 * the page, so they can use only their arguments and the page's globals, and results that come
 * later are left in such globals.
 */
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { openBoard } from "../tests/boardsOnView";
import { newProfile, startNimbra, type Nimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

/**
 * Round 0 is thrown away, so ten rounds count.
 */
const rounds = 11;
const postCount = 5_000;
/** Of the wheel: a turn, and the time until the next one. */
const turnPixels = 240;
/**
 * With 240 pixels a turn this makes 15,000 pixels a second at the most; the calls to the page
 * between two turns make it slower.
 */
const turnMs = 16;
const posts = "#post_list .blackboard_post";

/** A long board as the member meets it: how soon its last posts are there, and whether they stay under the wheel. */
export async function* measureBoards(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  const bare = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    const [long, other] = await growBoard(nimbra);
    // It starts on the other board, so that the first click on the long one really changes what is
    // shown.
    const page = await openBoard(nimbra, other.id);
    // The same viewport as the program's window, so that neither page has more room to paint than
    // the other.
    const plain = await bare.newPage({ viewport: await page.evaluate("({ width: innerWidth, height: innerHeight })") });
    yield* measureOpening(page, plain, long, other);
    yield* measureWheel(page, long);
  } finally {
    await bare.close();
    // The program has to be gone before its profile folder is removed.
    await nimbra.quit();
    await rm(profile, { recursive: true, force: true });
  }
}

type Board = { readonly id: string; readonly name: string };

async function growBoard({ control }: Nimbra): Promise<readonly [Board, Board]> {
  const { vid } = await control.halyx();
  const [long, other] = await control.boardsOf(vid);
  // Two boards are needed because an opening can be timed only by coming from another board.
  if (!long || !other) throw new Error("the sample has two boards at the least");
  await control.growPosts(long.id, postCount);
  return [long, other];
}

async function* measureOpening(page: Page, plain: Page, long: Board, other: Board): AsyncGenerator<Figure> {
  const entry = ({ name }: Board) => page.locator("nav").getByText(name, { exact: true });
  const opened: number[] = [];
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    // The listener has to be in place before the click. This call returns at once; the promise
    // stays in the page as "opened" and is awaited after the click.
    await page.evaluate(timeOpening, posts);
    await entry(long).click();
    const openedMs = await page.evaluate<number>("opened");
    await sleep(500);
    // The very texts that the board shows now are painted again as paragraphs, so both sides have
    // the same content.
    const texts = await page.locator(`${posts} .nb_postContent`).allInnerTexts();
    const callMs = await page.evaluate(timeBareCall, long.id);
    const paintMs = await plain.evaluate(timeParagraphs, texts);
    await entry(other).click();
    await sleep(500);
    if (round === 0) continue; // warms both up
    opened.push(openedMs);
    // An opening of 90 ms against a call of 20 ms and a paint of 25 ms gives 2, which is just the
    // limit.
    ratios.push(openedMs / (callMs + paintMs));
  }
  yield { name: "board from the click to its last 20 posts", value: median(opened), unit: "ms" };
  yield { name: "  against the bare call and plain paragraphs", value: median(ratios), unit: "times", most: 2 };
}

/** Until a frame with the posts has been painted. */
function timeOpening(selector: string): void {
  const around = globalThis as any;
  const last = (): unknown => [...around.document.querySelectorAll(selector)].at(-1);
  // The last post of the board that is being left. The new board counts as shown once the last
  // post is a different element, so leftover posts don't end the time too early.
  const before = last();
  around.opened = new Promise<number>((resolve) => {
    const begin = ({ timeStamp }: { readonly timeStamp: number }): void => {
      const look = (): void => {
        const now = last();
        // A timeout set within an animation frame runs after that frame's work, so the paint is
        // included. Both times are on the page's clock, because an event's timeStamp and
        // performance.now() have the same origin.
        if (!now || now === before) around.requestAnimationFrame(look);
        else setTimeout(() => resolve(performance.now() - timeStamp));
      };
      around.requestAnimationFrame(look);
    };
    // Capturing on the window comes before the handlers of the page's elements, and once keeps
    // later clicks from starting another measurement.
    around.addEventListener("click", begin, { capture: true, once: true });
  });
}

async function timeBareCall(blackid: string): Promise<number> {
  const { desktop } = globalThis as any;
  const { NODE_SVR_PORT: port } = await desktop.getGlobal("BaseController").getConfig();
  const body = new URLSearchParams({
    method: "BlackboardManager.getBlackboardPostList",
    params: JSON.stringify([{ blackid, direction: 0, limit: 20, lastid: "0", version: 1 }]),
    httpIpcToken: String(desktop.getGlobal("httpIpcToken")),
    requestTime: String(Date.now()),
  });
  // The clock starts when port and form are ready, and stops when the answer has been parsed, so
  // looking up the configuration is not counted.
  const startedAt = performance.now();
  await (await fetch(`http://127.0.0.1:${port}/invoke`, { method: "POST", body })).json();
  return performance.now() - startedAt;
}

async function timeParagraphs(texts: readonly string[]): Promise<number> {
  const { document, requestAnimationFrame } = globalThis as any;
  document.body.replaceChildren();
  // Lets the emptied page be painted first, so that removing the old paragraphs doesn't fall into
  // the time.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const startedAt = performance.now();
  for (const text of texts) document.body.appendChild(document.createElement("p")).textContent = text;
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  return performance.now() - startedAt;
}

/** Up to the board's first post, as fast as somebody turns who looks for something. */
async function* measureWheel(page: Page, { name }: Board): AsyncGenerator<Figure> {
  await page.locator("nav").getByText(name, { exact: true }).click();
  await sleep(1_000);
  await page.evaluate(watchPosts, posts);
  const box = await page.locator("#post_list").boundingBox();
  await page.mouse.move(box!.x + box!.width / 2, box!.y + box!.height / 2);
  // After three minutes it stops turning. The figures are still given then, and the number of the
  // first post shows how far it came.
  const giveUpAt = performance.now() + 180_000;
  while (performance.now() < giveUpAt && (await page.locator(`${posts}[data-floor="1"]`).count()) === 0) {
    await page.mouse.wheel(0, -turnPixels);
    await sleep(turnMs);
  }
  const { frames, against, most, first } = await page.evaluate<Watched>("endWatch()");
  yield { name: `turning up through ${postCount} posts, the first one reached`, value: first, unit: "", most: 1 };
  yield { name: `  frames in which a post moves against the wheel, of ${frames}`, value: against, unit: "", most: 0 };
  yield { name: "  posts in the page, at most", value: most, unit: "", most: 200 };
}

type Watched = Readonly<Record<"frames" | "against" | "most" | "first", number>>;

/**
 * Looks once a frame until endWatch is called, which hands back the counts. It keeps one post and
 * its position from frame to frame for the comparison.
 */
function watchPosts(selector: string): void {
  const around = globalThis as any;
  const seen = { frames: 0, against: 0, most: 0, first: 0 };
  let isOver = false;
  let known: { readonly post: any; readonly top: number } | undefined;
  const look = (): void => {
    const all = [...around.document.querySelectorAll(selector)];
    // Turning up moves posts down the window, so the top of a known post may only grow. From 300
    // to 299.5 is taken as rounding, from 300 to 298 counts. A post that has left the page can't
    // be compared and is passed over.
    if (known?.post.isConnected && known.post.getBoundingClientRect().top < known.top - 1) seen.against += 1;
    // The topmost post that reaches below the first 100 pixels of the window is followed into the
    // next frame.
    const post = all.find((one) => one.getBoundingClientRect().bottom > 100);
    known = post && { post, top: post.getBoundingClientRect().top };
    seen.frames += 1;
    seen.most = Math.max(seen.most, all.length);
    // Overwritten in every frame, so at the end it tells the first post then in the page, or 0 if
    // there was none.
    seen.first = Number(all[0]?.dataset.floor ?? 0);
    if (!isOver) around.requestAnimationFrame(look);
  };
  around.requestAnimationFrame(look);
  around.endWatch = () => {
    isOver = true;
    return seen;
  };
}
