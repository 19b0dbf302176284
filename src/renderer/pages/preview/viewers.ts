import type { Component } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { PreviewFooterAction } from "@/renderer/items/DriveConstants";
import PreviewDocument from "@/renderer/pages/preview/document/PreviewDocument.vue";
import PreviewMusic from "@/renderer/pages/preview/player/PreviewMusic.vue";
import PreviewVideo from "@/renderer/pages/preview/player/PreviewVideo.vue";
import PictureViewer from "@/renderer/pages/preview/PictureViewer.vue";

export type FooterAction = keyof typeof PreviewFooterAction;

/** What a viewer is given. It fills the middle of the window, and is made anew for each file. */
export type ViewerProps = {
  readonly curPreviewFile: UIFileItem;
  /** The member may take the file to their machine, not only look at it. */
  readonly curFileIdDownloadFlag: boolean;
  /** The watermark lies over it: nothing may show without. */
  readonly isMarked: boolean;
  /** Of the button that opens the file in another program. */
  readonly openText: string;
};

export type ViewerEvents = {
  /** It stands there whole. */
  mainAreaLoadSuccess: [];
  /** It can't be shown: a card takes its place. */
  mainAreaLoadError: [reason: string];
  /** In another program: the member wants it. */
  open: [];
  /** The server has it no longer. */
  toggleGetFileIsexist: [];
};

/** What a viewer exposes, if the footer can do something with it. */
export type ViewerHandle = {
  readonly footerActions: readonly FooterAction[];
  readonly previewFooterActionHandler: (action: FooterAction) => void;
  /** How large it is shown, where that is known. */
  readonly percentage?: number;
};

export type ViewerKind = "image" | "video" | "audio" | "document";

/** A kind without a viewer shows the card of a file that can't be shown. */
export const viewers: Readonly<Partial<Record<ViewerKind, Component>>> = {
  image: PictureViewer,
  video: PreviewVideo,
  audio: PreviewMusic,
  document: PreviewDocument,
};
