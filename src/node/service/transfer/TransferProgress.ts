/*
 * Turns noted byte counts into progress and speed, and tells a listener about them. `note` keeps
 * the latest count and starts one timer for all missions; a tick measures those still held and
 * passes on the ones that changed. `end` takes a mission out, and the timer stops at the first
 * tick that finds none.
 */
import type { MissionItem } from "@/node/service/transfer/MissionItem";

const tellEveryMs = 500;
/** The speed is that of these last milliseconds. */
const measuredMs = 3000;

type Sample = readonly [atMs: number, byteCount: number];

/** Tells how far transfers are: of all that moves at once, twice a second. */
export class TransferProgress {
  private readonly samples = new Map<MissionItem, Sample[]>();
  private timer?: NodeJS.Timeout;

  constructor(private readonly tell: (missions: readonly MissionItem[]) => void) {}

  note(mission: MissionItem, byteCount: number): void {
    mission.noteBytes(byteCount);
    if (!this.samples.has(mission)) this.samples.set(mission, [[performance.now(), byteCount]]);
    this.timer ??= setInterval(() => this.tick(), tellEveryMs).unref();
  }

  /** It moves no more. */
  end(mission: MissionItem): void {
    if (this.samples.delete(mission)) mission.noteProgress();
  }

  private tick(): void {
    const changed = [...this.samples].filter(([mission, samples]) => this.measure(mission, samples)).map(([mission]) => mission);
    if (changed.length > 0) this.tell(changed);
    if (this.samples.size > 0) return;
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Whether there is news of it. */
  private measure(mission: MissionItem, samples: Sample[]): boolean {
    // Read before `noteProgress` overwrites them, or no change would ever show.
    const { syncByteCount, speed, currentSyncByteCount } = mission;
    const now = performance.now();
    samples.push([now, currentSyncByteCount]);
    // The first sample left is the youngest that is at least 3000 ms old, or the very first one
    // while the transfer is younger.
    while (samples.length > 2 && now - samples[1]![0] >= measuredMs) samples.shift();
    const [since, before] = samples[0]!;
    // 3,000,000 bytes more within 3000 ms give 1,000,000 bytes a second; a count that falls back
    // gives 0.
    mission.noteProgress(Math.max(0, Math.round(((currentSyncByteCount - before) * 1000) / (now - since))));
    return mission.syncByteCount !== syncByteCount || mission.speed !== speed;
  }
}
