const sampleMs = 500;

/** How fast a file goes, as text: KiB a second, and the seconds that are left. */
export class TransferSpeed {
  private lastBytes = 0;
  private lastAtMs = 0;
  private hasSpeed = false;

  /** Nothing where there is nothing new to say. */
  note(uploadedBytes: number, size: number): { readonly speed?: string; readonly remainTime?: string } {
    const now = performance.now();
    const [gained, usedMs] = [uploadedBytes - this.lastBytes, now - this.lastAtMs];
    if (gained <= 0) return {};
    const isFirst = this.lastAtMs === 0;
    if (!isFirst && this.hasSpeed && usedMs <= sampleMs) return {};
    this.lastBytes = uploadedBytes;
    this.lastAtMs = now;
    if (isFirst || usedMs <= 0) return {};
    this.hasSpeed = true;
    const bytesPerMs = gained / usedMs;
    return {
      speed: ((bytesPerMs / 1024) * 1000).toFixed(2),
      remainTime: ((size - uploadedBytes) / bytesPerMs / 1000).toFixed(2),
    };
  }
}
