import type { WebView, WebViewEvents } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";

type Ask = (member: keyof WebView, args: readonly unknown[]) => Promise<unknown>;

/** A web view that the shell holds, as the page around it uses it. */
export function referToWebView(ask: Ask): WebView {
  const events = new Events<WebViewEvents>();
  const heard = new Set<keyof WebViewEvents>();
  const call =
    (member: Exclude<keyof WebView, "on">) =>
    (...args: unknown[]): Promise<never> =>
      ask(member, args) as Promise<never>;
  return {
    load: call("load"),
    reload: call("reload"),
    run: call("run"),
    insertCss: call("insertCss"),
    send: call("send"),
    cookies: call("cookies"),
    takeAct: call("takeAct"),
    on(name, listener) {
      // The shell tells each event once, however many listeners come and go.
      if (!heard.has(name))
        void ask("on", [name, (...args: Parameters<WebViewEvents[typeof name]>) => events.emit(name, ...args)]);
      heard.add(name);
      return events.on(name, listener);
    },
  };
}

/** The shell's side: what the page asks of the view. */
export function callWebView(view: WebView | undefined, member: string, args: readonly unknown[]): unknown {
  if (!view) throw new Error("this window was opened without a session for web views");
  const isMember = ["load", "reload", "run", "insertCss", "send", "cookies", "takeAct", "on"].includes(member);
  if (!isMember) throw new Error(`a web view has no "${member}"`);
  return (view[member as keyof WebView] as (...values: readonly unknown[]) => unknown)(...args);
}
