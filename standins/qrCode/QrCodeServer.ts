/*
 * Serves a sign-in page with a QR code and also plays the phone that scans it. Each page gets a
 * key of its own, with which it makes two requests: one that stays open until the code expires,
 * and one, after a click, that redirects it to the drive server. Who signs in, or why not, is read
 * from the phone at the moment of the scan, so it can still change while a page is open. An
 * accepted scan is left in the world's scans for the drive server to find.
 */
import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { renderSVG } from "uqr";
import type { Member } from "../company/company";
import { memberFacts } from "../company/directoryChanges";
import { uinOf } from "../company/directory";
import { withBareIds } from "../drive/bareIds";
import { listenOnLoopback } from "../listenOnLoopback";
import { worldOf, type World } from "../world";
import type { Phone } from "./phone";

const folder = "/halyx_admin/hxqrlogin";
const codeLifeMs = 2 * 60_000;

type Code = { readonly expire: () => void; readonly expired: Promise<void>; isExpired: boolean };

/** The web page of the host app whose code a phone scans to sign in. A click on the code is the phone. */
export class QrCodeServer {
  /**
   * Expired codes stay here, so that a late scan is answered with 410, while an unknown key gets
   * 404.
   */
  private readonly codes = new Map<string, Code>();
  private readonly server: Server;
  /**
   * Stands in when the phone has no vid or its vid leads to no member. It is made once, so all
   * such scans of one server are by the same person.
   */
  private readonly stranger: Member = {
    ...memberFacts("林晓", []),
    mobile: "13900000000",
    vid: BigInt(`0x${randomBytes(6).toString("hex")}`),
  };

  constructor(
    private readonly world: World,
    public phone: Phone,
  ) {
    this.server = createServer((request, response) => void this.handle(request, response));
  }

  /** Answers its origin. */
  async listen(): Promise<string> {
    return `http://127.0.0.1:${await listenOnLoopback(this.server, 0)}`;
  }

  /**
   * Closing waits for open connections, and each open page holds one until its code expires. So
   * the codes are expired, which also clears their timers, and the connections cut before the
   * wait.
   */
  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.expireCodes();
    this.server.closeAllConnections();
    await closed;
  }

  expireCodes(): void {
    for (const code of this.codes.values()) code.expire();
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://code");
    const misdeed = this.world.faults.take("qrCode", pathname.slice(1));
    const code = this.codes.get(searchParams.get("key") ?? "");
    // Noted before the answer, so a request for the expiry appears when it comes in, not when it
    // ends. A fault is taken first because the entry names it.
    this.world.journal.add({
      peer: "qrCode",
      name: pathname.slice(1),
      vid: "",
      sent: Object.fromEntries(searchParams),
      cookies: request.headers.cookie === undefined ? {} : { cookie: request.headers.cookie },
      answer: misdeed?.kind ?? "",
      refusal: "",
    });
    // These two kinds of fault replace the answer; with another kind the request is served as
    // usual.
    if (misdeed?.kind === "status") response.writeHead(misdeed.status).end();
    else if (misdeed?.kind === "cut") request.socket.destroy();
    else if (pathname === `${folder}/login_qrcode`) {
      response.writeHead(200, { "content-type": "text/html; charset=utf-8", "x-frame-options": "DENY" });
      response.end(drawPage(this.giveCode()));
    } else if (pathname === `${folder}/expired` && code) {
      // Resolves at once for a code that has already expired. The page needs no content, just the
      // end of the request.
      await code.expired;
      response.end();
    } else if (pathname === `${folder}/scan` && code) {
      if (code.isExpired) response.writeHead(410).end();
      else response.writeHead(302, { location: this.scan() }).end();
    } else response.writeHead(404).end();
  }

  private giveCode(): string {
    const key = randomBytes(16).toString("hex");
    // The promise runs its function immediately, so tell is the real resolve before anybody can
    // call expire.
    let tell: () => void = () => {};
    const expired = new Promise<void>((resolve) => (tell = resolve));
    const expire = (): void => {
      clearTimeout(timer);
      code.isExpired = true;
      tell();
    };
    // expire uses timer and code, which are declared after it; that works because it runs only
    // later. Without unref a waiting code would keep the process alive for two minutes.
    const timer = setTimeout(expire, codeLifeMs).unref();
    const code = { expire, expired, isExpired: false };
    this.codes.set(key, code);
    return key;
  }

  /** Where the page goes from here: to the drive server, which signs the phone's owner in. */
  private scan(): string {
    const { vid, app, refusal = { ret: 0, msg: "" } } = this.phone;
    const home = vid === "" ? undefined : worldOf(this.world, BigInt(vid));
    const member = home?.company.member(BigInt(vid)) ?? this.stranger;
    // Without a company, or with another app, this is undefined or false, and spreading it below
    // adds nothing: the body then holds vluin alone.
    const ofCompany = app === "halyx" &&
      home && { corp_id: home.company.id, vid: member.vid, is_open: home.company.settings.isDriveOpen };
    const reply = { head: refusal, body: refusal.ret === 0 ? { ...ofCompany, vluin: uinOf(member) } : {} };
    const address = new URL("/webdisk/index", this.world.origin);
    address.searchParams.set("rsp_data", withBareIds(reply));
    // A refused scan goes to the same address but carries no scan key. For an accepted one the
    // member is stored before the redirect is sent, so the key is known when the browser arrives
    // with it.
    if (refusal.ret === 0) {
      const scan = randomBytes(16).toString("hex");
      this.world.scans.set(scan, member);
      address.searchParams.set("scan", scan);
    }
    return address.href;
  }
}

/** It tells the program around it how the code fares. */
const drawPage = (key: string): string => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8"><title>Halyx</title>
<style>
  body { display: grid; place-items: center; height: 100vh; margin: 0; font: 13px sans-serif; color: #5b6478 }
  img { width: 180px; cursor: pointer }
</style>
<img id="qrcode" alt="" src="data:image/svg+xml,${encodeURIComponent(renderSVG(`halyx://scan/${key}`, { border: 0, blackColor: "#16203a" }))}">
<script>
  const tell = (status) => globalThis.nimbraLoginStatus ? nimbraLoginStatus({ status }) : setTimeout(tell, 50, status);
  tell("new");
  fetch("${folder}/expired?key=${key}").then(() => tell("expired"), () => {});
  document.getElementById("qrcode").onclick = () => {
    tell("scan");
    document.body.textContent = "扫码成功，请在手机上确认登录";
    setTimeout(() => location.assign("${folder}/scan?key=${key}"), 300);
  };
</script>
</html>`;
