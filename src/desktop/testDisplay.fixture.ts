import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { vi } from "vitest";
import type { XClient } from "x11";
import { ask } from "@/desktop/chromium/x11";
import { openXClient } from "@/desktop/openXClient";

/** Other tests share the machine: what takes milliseconds alone may take seconds here. */
export const eventually = (check: () => void | Promise<void>): Promise<void> => vi.waitFor(check, { interval: 20 });

type FakeInput = (type: number, detail: number, time: 0, window: 0, x: number, y: number) => void;
type Point = readonly [x: number, y: number];

const events = { keyPress: 2, keyRelease: 3, buttonPress: 4, buttonRelease: 5, motion: 6 } as const;

/** A display of its own that nobody sees, and a user: the browser and the window manager take his keys and pointer for real. */
export class TestDisplay {
  private constructor(
    /** Such as ":7", the first that was free. */
    readonly name: string,
    private readonly programs: readonly ChildProcess[],
    private readonly client: XClient,
    private readonly root: number,
    private readonly send: FakeInput,
  ) {}

  static async start({ screen = "1200x800", dpi = 96, windowManager = true } = {}): Promise<TestDisplay> {
    const command = ["Xvfb", "-displayfd", "3", "-screen", "0", `${screen}x24`, "-nolisten", "tcp", "-r"];
    // A test that fails on its way may never close it: then it ends with the test's process, and so does all that it shows.
    const server = spawn("setpriv", ["--pdeathsig", "TERM", ...command], {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    const number = await new Promise<string>((resolve, reject) => {
      server.once("error", reject);
      server.once("exit", (code) => reject(new Error(`Xvfb ended with code ${code}`)));
      server.stdio[3]?.once("data", (chunk: Buffer) => resolve(chunk.toString().trim()));
    });
    const name = `:${number}`;
    const { client, screen: screens } = await openXClient({ display: name });
    const { root } = screens[0]!;
    const [resources, text] = [23, 31]; // numbers that every X server knows
    client.ChangeProperty(0, root, resources, text, 8, Buffer.from(`Xft.dpi:\t${dpi}\n`));
    const { FakeInput: send } = await ask<{ FakeInput: FakeInput }>((reply) => client.require("xtest", reply));
    const programs = [server];
    if (windowManager) {
      const manager = spawn("openbox", ["--startup", "echo ready"], {
        stdio: ["ignore", "pipe", "ignore"],
        env: { ...process.env, DISPLAY: name },
      });
      await new Promise((resolve) => manager.stdout.once("data", resolve));
      programs.push(manager);
    }
    return new TestDisplay(name, programs, client, root, send);
  }

  async press(...codes: number[]): Promise<void> {
    for (const code of codes) this.send(events.keyPress, code, 0, 0, 0, 0);
    await sleep(30);
    for (const code of codes.toReversed()) this.send(events.keyRelease, code, 0, 0, 0, 0);
  }

  async click(at: Point, button = 1): Promise<void> {
    this.send(events.motion, 0, 0, 0, ...at);
    await sleep(50);
    this.send(events.buttonPress, button, 0, 0, 0, 0);
    await sleep(30);
    this.send(events.buttonRelease, button, 0, 0, 0, 0);
  }

  /**
   * Holds the button until `check` passes: the browser may be late to hand the pointer on. A busy page hears only of the last
   * place, and what it first sees outside its window it never drags: until `hasBegun` passes the pointer stays near.
   */
  async drag(
    from: Point,
    to: Point,
    check: () => void | Promise<void>,
    hasBegun: () => void | Promise<void> = () => {},
  ): Promise<void> {
    this.send(events.motion, 0, 0, 0, ...from);
    await sleep(50);
    await this.whilePressed(async () => {
      await eventually(async () => {
        this.nudge([from[0] + 10, from[1]]);
        await sleep(30);
        await hasBegun();
      });
      await eventually(async () => {
        for (const part of [0.2, 0.6, 1]) {
          await sleep(30);
          this.send(events.motion, 0, 0, 0, from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part);
        }
        await sleep(50);
        await check();
      });
    });
    this.nudge(to); // shows the page that the button is up
  }

  nudge([x, y]: Point): void {
    for (const at of [x, x - 1]) this.send(events.motion, 0, 0, 0, at, y);
  }

  /** As long as a user takes, and no longer; with `check` until they see that they can let go. */
  async carry(from: Point, to: Point, check?: () => Promise<void>): Promise<void> {
    this.send(events.motion, 0, 0, 0, ...from);
    await sleep(50);
    await this.whilePressed(async () => {
      for (let part = 0; part <= 20; part++) {
        await sleep(40);
        this.send(events.motion, 0, 0, 0, from[0] + ((to[0] - from[0]) * part) / 20, from[1] + ((to[1] - from[1]) * part) / 20);
      }
      await sleep(200);
      if (!check) return;
      await eventually(async () => {
        this.nudge(to);
        await sleep(50);
        await check();
      });
    });
  }

  /** Lets go also when `work` fails: whoever uses the display next would drag. */
  private async whilePressed(work: () => Promise<void>): Promise<void> {
    this.send(events.buttonPress, 1, 0, 0, 0, 0);
    try {
      await work();
    } finally {
      this.send(events.buttonRelease, 1, 0, 0, 0, 0);
    }
  }

  /** All that stands on the screen: windows, menus, dialogs. */
  async windows(): Promise<readonly number[]> {
    const { children } = await ask<{ children: readonly number[] }>((reply) => this.client.QueryTree(this.root, reply));
    const states = await Promise.all(
      children.map((window) => ask<{ mapState: number }>((reply) => this.client.GetWindowAttributes(window, reply))),
    );
    return children.filter((_, at) => states[at]?.mapState === 2);
  }

  /** Where the screen shows it: the middle of the pixels of that colour. */
  async findColour(colour: number): Promise<Point | undefined> {
    const { width, height } = await ask<{ width: number; height: number }>((reply) => this.client.GetGeometry(this.root, reply));
    const { data } = await ask<{ data: Buffer }>((reply) =>
      this.client.GetImage(2, this.root, 0, 0, width, height, 0xffffff, reply),
    );
    const found = Array.from({ length: width * height }, (_, at) => at).filter(
      (at) => (data.readUInt32LE(4 * at) & 0xffffff) === colour,
    );
    const middle = found[found.length >> 1];
    return middle === undefined ? undefined : [middle % width, Math.floor(middle / width)];
  }

  /** As a program does that opens one: first what it tells of itself, then `show`. */
  async createWindow(pid: number, role: string): Promise<{ readonly id: number; show(): void }> {
    const { client, root } = this;
    const [pidName, roleName] = [await this.atom("_NET_WM_PID"), await this.atom("WM_WINDOW_ROLE")];
    const id = client.AllocID();
    client.CreateWindow(id, root, 0, 0, 10, 10, 0, 0, 1, 0, { eventMask: 0 });
    const [number, text] = [6, 31]; // types that every X server knows
    client.ChangeProperty(0, id, pidName, number, 32, Buffer.from(Uint32Array.of(pid).buffer));
    client.ChangeProperty(0, id, roleName, text, 8, Buffer.from(role));
    return { id, show: () => client.MapWindow(id) };
  }

  /** What a window tells the window manager about itself. */
  async numbersOf(window: number, property: number | string): Promise<readonly number[]> {
    const atom = typeof property === "number" ? property : await this.atom(property);
    const { data } = await ask<{ data: Buffer }>((reply) => this.client.GetProperty(0, window, atom, 0, 0, 100, reply));
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(4 * at));
  }

  /** As the user does who goes to another desktop. */
  async switchDesktop(desktop: number): Promise<void> {
    const redirectAndNotify = 0x180000;
    const type = await this.atom("_NET_CURRENT_DESKTOP");
    this.client.SendClientMessage(this.root, this.root, type, 32, [desktop, 0, 0, 0, 0], redirectAndNotify);
    await eventually(async () => {
      if ((await this.numbersOf(this.root, type))[0] !== desktop) throw new Error("the desktop has not changed");
    });
  }

  /** Whether it is nobody's part, such as that of a window manager's frame. */
  async standsAlone(window: number): Promise<boolean> {
    return (await ask<{ parent: number }>((reply) => this.client.QueryTree(window, reply))).parent === this.root;
  }

  private atom(name: string): Promise<number> {
    return ask((reply) => this.client.InternAtom(false, name, reply));
  }

  async close(): Promise<void> {
    this.client.terminate();
    for (const program of this.programs.toReversed()) {
      program.kill();
      await new Promise((resolve) => program.once("exit", resolve));
    }
  }
}
