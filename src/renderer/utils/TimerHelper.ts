type Duration = number | string;
type Handle = ReturnType<typeof setTimeout>;

const units: ReadonlyArray<readonly [name: RegExp, ms: number]> = [
  [/sec|\d\s*s/i, 1_000],
  [/min|\d\s*m/i, 60_000],
  [/hour|hr|\d\s*h/i, 3_600_000],
  [/d/i, 86_400_000],
];

/** "90s", "30 minutes" or "1 days" in ms; a number is in ms already. */
export function readDuration(duration: Duration): number {
  if (typeof duration === "number") return duration;
  return Number.parseFloat(duration) * (units.find(([name]) => name.test(duration))?.[1] ?? 1);
}

const isDuration = (value: Duration): boolean => typeof value === "number" || /^\s*\d/.test(value);

/** Timers that can be stopped by a name. A new one takes the place of the one that had its name. */
export class Timers {
  private readonly named = new Map<string, Handle>();

  wait(duration: Duration, run: () => void, id?: string): Handle {
    return this.keep(setTimeout(run, readDuration(duration)), id);
  }

  repeat(duration: Duration, run: () => void, id?: string): Handle {
    return this.keep(setInterval(run, readDuration(duration)), id);
  }

  /** Runs once, as soon as the test holds; at once when it does already. The interval may be left out before an id. */
  until(test: () => boolean, run: () => void, interval: Duration = 100, id?: string): Handle | undefined {
    if (test()) {
      run();
      return undefined;
    }
    const [every, name] = isDuration(interval) ? [interval, id] : [100, id ?? (String(interval) || undefined)];
    const handle = this.repeat(
      every,
      () => {
        if (!test()) return;
        clearInterval(handle);
        run();
      },
      name,
    );
    return handle;
  }

  /** Without an argument all that have a name. */
  clear(what: string | Handle | ReadonlyArray<string | Handle> = [...this.named.keys()]): void {
    for (const one of [what].flat() as ReadonlyArray<string | Handle>) {
      clearTimeout(typeof one === "string" ? this.named.get(one) : one);
      if (typeof one === "string") this.named.delete(one);
    }
  }

  private keep(handle: Handle, id: string | undefined): Handle {
    if (id === undefined) return handle;
    this.clear(id);
    this.named.set(id, handle);
    return handle;
  }
}

/** Those of the page. */
export const TimerHelper = new Timers();
