import { Events } from "@/common/events";

/** Whether documents keep what they need to open without a network. */
export class OfflineState extends Events<{ change: (isOn: boolean) => void }> {
  private ofServer = true;
  /** Wins, once somebody has tried it out. */
  private ofDebugMenu?: boolean;

  get docOfflineSwitchON(): boolean {
    return this.ofDebugMenu ?? this.ofServer;
  }

  /** Until the next start. Answers what holds now. */
  updateSwitchOn(isOn: boolean, isFromServer: boolean): boolean {
    const before = this.docOfflineSwitchON;
    if (!isFromServer) this.ofDebugMenu = isOn;
    else this.ofServer = isOn;
    if (this.docOfflineSwitchON !== before) this.emit("change", this.docOfflineSwitchON);
    return this.docOfflineSwitchON;
  }
}
