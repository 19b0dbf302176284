import type { Protocol } from "devtools-protocol";
import { cookieFor } from "@/desktop/chromium/cookies";
import type { Target } from "@/desktop/chromium/devTools";
import type { PausedRequest, PauseRule } from "@/desktop/chromium/pausedRequests";
import type { ChromiumWebView, WebViews } from "@/desktop/chromium/webView";

type RefusedCookies = readonly Protocol.Network.BlockedSetCookieWithReason[];

/** Not those of the first answer: the body is decoded, and its cookies are stored. */
const droppedHeaders = new Set(["x-frame-options", "content-length", "content-encoding", "transfer-encoding", "set-cookie"]);

/**
 * What web views need of the traffic. Sign-in pages forbid to be shown in frames, and to the browser everything in a frame of
 * ours is third party, so that it refuses cookies with a SameSite mark. Here the page is what the user has opened.
 */
export class FramedPages implements PauseRule {
  private readonly views = new WeakMap<Target, WebViews>();
  /** The pages that hold views, through which a frame's first load goes, and all frames in them. */
  private readonly refused = new WeakMap<Target, Map<string, RefusedCookies>>();

  /** Before the page loads. */
  async hold(page: Target, views: WebViews): Promise<void> {
    this.views.set(page, views);
    await Promise.all(this.watchCookies(page));
  }

  prepare(target: Target): Array<Promise<unknown>> {
    const { parent } = target;
    if (target.info.type !== "iframe" || !parent || !this.refused.has(parent)) return [];
    return [...this.watchCookies(target), ...(this.viewIn(target)?.follow(target) ?? [])];
  }

  prepareView(target: Target): Array<Promise<unknown>> {
    return this.viewIn(target)?.placeStartScript() ?? [];
  }

  patterns(target: Target): readonly Protocol.Fetch.RequestPattern[] {
    if (!this.refused.has(target)) return [];
    return [
      { urlPattern: "https://*", requestStage: "Response" },
      { urlPattern: "http://*", resourceType: "Document", requestStage: "Response" },
    ];
  }

  async handle(target: Target, paused: PausedRequest): Promise<boolean> {
    const { networkId = "", responseStatusCode: status } = paused;
    if (status === undefined) return false;
    const refused = this.refused.get(target);
    const cookies = refused?.get(networkId) ?? [];
    refused?.delete(networkId);
    for (const { cookie } of cookies) if (cookie) await target.send("Network.setCookie", cookieFor(cookie)); // without its mark
    const isRedirect = status >= 300 && status < 400;
    if (isRedirect || !this.isShownPage(target, paused) || !paused.responseHeaders?.some(forbidsFrames)) return false;
    await showAnyway(target, paused, status);
    return true;
  }

  private watchCookies(target: Target): Array<Promise<unknown>> {
    const refused = new Map<string, RefusedCookies>();
    this.refused.set(target, refused);
    target.on("Network.responseReceivedExtraInfo", ({ requestId, blockedCookies }) => {
      const marked = blockedCookies.filter(({ blockedReasons }) => blockedReasons.some((reason) => reason.includes("SameSite")));
      if (marked.length > 0) refused.set(requestId, marked);
    });
    const forget = ({ requestId }: { readonly requestId: string }): boolean => refused.delete(requestId);
    target.on("Network.loadingFinished", forget);
    target.on("Network.loadingFailed", forget);
    return [target.send("Network.enable")];
  }

  /** Frames that the shown page itself holds are its own affair. */
  private isShownPage(target: Target, { resourceType, frameId }: PausedRequest): boolean {
    const isFirstPage = this.views.get(target)?.inFrame(frameId) !== undefined;
    const isLaterPage = frameId === target.info.targetId && this.viewIn(target) !== undefined;
    return resourceType === "Document" && (isFirstPage || isLaterPage);
  }

  private viewIn({ parent, info }: Target): ChromiumWebView | undefined {
    return parent && this.views.get(parent)?.inFrame(info.targetId);
  }
}

const isPolicy = ({ name }: Protocol.Fetch.HeaderEntry): boolean => name.toLowerCase() === "content-security-policy";

function forbidsFrames(header: Protocol.Fetch.HeaderEntry): boolean {
  return header.name.toLowerCase() === "x-frame-options" || (isPolicy(header) && /frame-ancestors/i.test(header.value));
}

/** Changed headers alone have no effect: the browser has judged the first answer already. So it gets a second one. */
async function showAnyway(target: Target, { requestId, responseHeaders = [] }: PausedRequest, status: number): Promise<void> {
  const { body, base64Encoded } = await target.send("Fetch.getResponseBody", { requestId });
  const kept = responseHeaders
    .filter(({ name }) => !droppedHeaders.has(name.toLowerCase()))
    .map((header) => (isPolicy(header) ? { ...header, value: header.value.replace(/frame-ancestors[^;,]*;?/gi, "") } : header));
  await target.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: status,
    responseHeaders: kept,
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  });
}
