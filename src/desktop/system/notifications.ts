import type { Call, MessageBus } from "@homebridge/dbus-native";
import type { Notification } from "@/desktop/types";

const desktop = { interface: "org.freedesktop.Notifications", path: "/org/freedesktop/Notifications" };
const busItself = { interface: "org.freedesktop.DBus", path: "/org/freedesktop/DBus" };
/** Some desktops start the program that shows notifications only for the first one. */
const answerLimitMs = 25_000;

type Shown = Omit<Notification, "tag"> & { readonly isUrgent?: boolean; readonly actions?: readonly string[] };

const ask = (member: string, signature: string, ...body: readonly unknown[]): Call => ({
  ...desktop,
  destination: desktop.interface,
  member,
  signature,
  body,
});

function showing({ title, body, isUrgent = false, actions = [] }: Shown): Call {
  const [heading, text] = [title, body].map((one) => one.replaceAll("\0", "")); // the bus ends with whoever sends one
  const markup = text?.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const hints = [["urgency", ["y", isUrgent ? 2 : 1]]];
  return ask("Notify", "susssasa{sv}i", "Nimbra", 0, "", heading, markup, actions, hints, -1);
}

/**
 * Talks to the desktop over the bus of the member's session, until an answer has come: what a program is started with, every account of
 * the machine can read.
 */
async function onBus<T>(talk: (bus: MessageBus, end: (answer: T) => void, fail: (error: Error) => void) => void): Promise<T> {
  const { createClient } = await import("@homebridge/dbus-native");
  const { DBUS_SESSION_BUS_ADDRESS: busAddress, XDG_RUNTIME_DIR: ownFolder } = process.env;
  const bus = createClient({ busAddress: busAddress ?? `unix:path=${ownFolder}/bus` });
  try {
    return await new Promise<T>((resolve, reject) => {
      bus.connection.on("error", reject).on("end", () => reject(new Error("the session's bus has ended")));
      talk(bus, resolve, reject);
    });
  } finally {
    bus.connection.end();
  }
}

/** Tells the number at once, not by a promise: that the notification has gone may stand right behind it in the stream. */
function show(bus: MessageBus, shown: Shown, tell: (id: unknown) => void, fail: (error: Error) => void): void {
  const limit = setTimeout(() => fail(new Error("the desktop doesn't answer")), answerLimitMs).unref();
  bus.invoke(showing(shown), (error, id) => {
    clearTimeout(limit);
    if (error) fail(new Error(`the desktop shows no notification: ${error.message}`));
    else tell(id);
  });
}

/** Stays when this process ends. A click on it leads nowhere. */
export async function showNotice(title: string, body: string): Promise<void> {
  await onBus((bus, end, fail) => show(bus, { title, body, isUrgent: true }, end, fail));
}

/** What the desktop shows beside all windows. */
export class Notifications {
  /** By tag, what takes each away. */
  private readonly shown = new Map<string, AbortController>();

  async notify({ title, body, tag }: Notification): Promise<boolean> {
    this.shown.get(tag)?.abort();
    const removal = new AbortController();
    this.shown.set(tag, removal);
    try {
      return await onBus((bus, end, fail) => {
        let shownId: unknown;
        const hear = (from: typeof desktop, member: string, act: (values: readonly unknown[]) => void): void => {
          bus.addMatch(`type='signal',interface='${from.interface}',member='${member}'`);
          bus.signals.on(bus.mangle(from.path, from.interface, member), act);
        };
        hear(desktop, "ActionInvoked", ([id, action]) => id === shownId && action === "default" && end(true));
        hear(desktop, "NotificationClosed", ([id]) => id === shownId && end(false));
        // The desktop's program has ended, and all that it showed with it.
        hear(busItself, "NameOwnerChanged", ([name]) => name === desktop.interface && shownId !== undefined && end(false));
        const takeAway = (): void => {
          if (shownId === undefined) return;
          bus.invoke(ask("CloseNotification", "u", shownId));
          end(false);
        };
        removal.signal.addEventListener("abort", takeAway);
        // Desktops know the action of this name as a click on the notification itself.
        const actions = ["default", "Nimbra"];
        const tell = (id: unknown): void => {
          shownId = id;
          if (removal.signal.aborted) takeAway();
        };
        show(bus, { title, body, actions }, tell, fail);
      });
    } finally {
      if (this.shown.get(tag) === removal) this.shown.delete(tag);
    }
  }

  close(): void {
    for (const removal of this.shown.values()) removal.abort();
  }
}
