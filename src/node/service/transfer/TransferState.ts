/*
 * Translates the numeric substates of rows into a direction and a step, and back. `subStates`
 * leads from direction and step to the number; the map built from it when the module loads serves
 * `readState` for the way back. The helpers at the end ask the resulting state whether work goes
 * on, and which way.
 */
import { TransformSubState } from "@/common/constants/fileItem";

export type Direction = "up" | "down";
type Step = "none" | "waiting" | "running" | "arriving" | "stopped" | "failed" | "done";

/** Which way a file goes, and how far that is. What arrives is through, but not noted yet. */
export type TransferState = { readonly direction?: Direction; readonly step: Step };

/** How rows and windows know the steps. */
export const subStates = {
  down: {
    waiting: TransformSubState.DownloadPending,
    running: TransformSubState.Downloading,
    paused: TransformSubState.DownloadPause,
    cancelled: TransformSubState.DownloadCancel,
    failed: TransformSubState.DownloadFail,
    done: TransformSubState.DownloadSuccess,
  },
  up: {
    waiting: TransformSubState.UploadPending,
    running: TransformSubState.Uploading,
    paused: TransformSubState.UploadPause,
    cancelled: TransformSubState.UploadCancel,
    failed: TransformSubState.UploadFail,
    done: TransformSubState.UploadSuccess,
  },
} as const;

/**
 * Signing has no entry in `subStates`, so it is added by hand and reads as a running upload.
 */
const states = new Map<number, TransferState>([[TransformSubState.UploadSigning, { direction: "up", step: "running" }]]);
for (const direction of ["up", "down"] as const) {
  const { paused, cancelled, ...others } = subStates[direction];
  // Two numbers share one step here: UploadPause and UploadCancel both read as up and stopped, so
  // the way back can't tell them apart.
  for (const stopped of [paused, cancelled]) states.set(stopped, { direction, step: "stopped" });
  for (const [step, subState] of Object.entries(others)) states.set(subState, { direction, step: step as keyof typeof others });
}

/**
 * Idle or an unlisted number gives no direction, so neither helper below holds for it. "arriving"
 * never comes from here: `Transfer.state` puts it in.
 */
export const readState = (subState: number): TransferState => states.get(subState) ?? { step: "none" };

/** Whether something still becomes of it by itself. */
export const isAtWork = ({ step }: TransferState): boolean => step === "waiting" || step === "running" || step === "arriving";

export const isComingDown = (state: TransferState): boolean => state.direction === "down" && isAtWork(state);

export const isGoingUp = (state: TransferState): boolean => state.direction === "up" && isAtWork(state);
