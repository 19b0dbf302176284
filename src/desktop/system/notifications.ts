import { type ChildProcess, execFile, spawn } from "node:child_process";
import { promisify } from "node:util";
import type { Notification } from "@/desktop/types";

/** The body is markup, and the program reads backslashes in it as those of a C text. */
const encodeBody = (body: string): string =>
  body.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll("\\", "\\\\");

/** Stays when this process ends. A click on it leads nowhere. */
export async function showNotice(title: string, body: string): Promise<void> {
  await promisify(execFile)("notify-send", ["--app-name=Nimbra", "--urgency=critical", "--", title, encodeBody(body)]);
}

/** What the desktop shows beside all windows. A process waits at each, and takes it away when it is interrupted. */
export class Notifications {
  private readonly shown = new Map<string, ChildProcess>();

  notify({ title, body, tag }: Notification): Promise<boolean> {
    this.shown.get(tag)?.kill("SIGINT");
    // Desktops know the action of this name as a click on the notification itself.
    const options = ["--app-name=Nimbra", "--action=default=Nimbra"];
    const child = spawn("notify-send", [...options, "--", title, encodeBody(body)], { stdio: ["ignore", "pipe", "ignore"] });
    this.shown.set(tag, child);
    let chosen = "";
    child.stdout.on("data", (text: Buffer) => (chosen += text.toString()));
    return new Promise((resolve, reject) => {
      child.on("error", reject);
      child.on("close", (code) => {
        if (this.shown.get(tag) === child) this.shown.delete(tag);
        if (code) reject(new Error(`the desktop shows no notification: code ${code}`));
        else resolve(chosen.trim() === "default");
      });
    });
  }

  close(): void {
    for (const child of this.shown.values()) child.kill("SIGINT");
  }
}
