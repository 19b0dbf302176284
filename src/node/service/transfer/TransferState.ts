import { TransformSubState } from "@/common/constants/fileItem";

type Step = "none" | "waiting" | "running" | "arriving" | "stopped" | "failed" | "done";

/** Which way a file goes, and how far that is. What arrives is through, but not noted yet. */
export type TransferState = { readonly direction?: "up" | "down"; readonly step: Step };

const { Downloading, Idle, UploadSigning, Uploading } = TransformSubState;
const { DownloadPending, DownloadPause, DownloadFail, DownloadSuccess, DownloadCancel } = TransformSubState;
const { UploadPending, UploadPause, UploadFail, UploadSuccess, UploadCancel } = TransformSubState;

const noTransfer: TransferState = { step: "none" };
const states = new Map<number, TransferState>([
  [Idle, noTransfer],
  [DownloadPending, { direction: "down", step: "waiting" }],
  [Downloading, { direction: "down", step: "running" }],
  [DownloadPause, { direction: "down", step: "stopped" }],
  [DownloadFail, { direction: "down", step: "failed" }],
  [DownloadSuccess, { direction: "down", step: "done" }],
  [DownloadCancel, { direction: "down", step: "stopped" }],
  [UploadPending, { direction: "up", step: "waiting" }],
  [UploadSigning, { direction: "up", step: "running" }],
  [Uploading, { direction: "up", step: "running" }],
  [UploadPause, { direction: "up", step: "stopped" }],
  [UploadFail, { direction: "up", step: "failed" }],
  [UploadSuccess, { direction: "up", step: "done" }],
  [UploadCancel, { direction: "up", step: "stopped" }],
]);

export const readState = (subState: number): TransferState => states.get(subState) ?? noTransfer;

/** Whether something still becomes of it by itself. */
export const isAtWork = ({ step }: TransferState): boolean => step === "waiting" || step === "running" || step === "arriving";

export const isComingDown = (state: TransferState): boolean => state.direction === "down" && isAtWork(state);

export const isGoingUp = (state: TransferState): boolean => state.direction === "up" && isAtWork(state);
