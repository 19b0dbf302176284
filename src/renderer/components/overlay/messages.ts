import type { HTMLAttributes } from "vue";
import type { IconName } from "@/renderer/components/icons";

/** How a question was left. "close" is the cross, Esc, or the page that takes the question back. */
export type BoxAnswer = "confirm" | "cancel" | "close";

/** Texts are looked up in the member's language; one that is in no table stays as it is. */
export type BoxProps = {
  /** Without one there is neither header nor cross. */
  title?: string;
  message?: string;
  /** A second, smaller line. */
  desc?: string;
  confirmButtonText?: string;
  cancelButtonText?: string;
  showConfirmButton?: boolean;
  showCancelButton?: boolean;
  /** They run before the answer arrives. */
  confirmHandler?: () => void;
  cancelHandler?: () => void;
  size?: "normal" | "big";
  /** Something will be lost for good: the button is red. */
  isDangerous?: boolean;
  showIcon?: boolean;
  /** In place of the warning sign. */
  icon?: IconName;
  /** Classes of another icon. */
  iconClass?: string;
  className?: HTMLAttributes["class"];
  /** Distance from the window's upper edge. */
  top?: string;
};

export type BoxOptions = BoxProps & {
  /** For `closeById`. */
  readonly id?: string;
};

export type NoteProps = {
  /** Any other value than these shows no icon. */
  type?: "success" | "error" | "none";
  message: string;
  /** 0 stays until it is closed. */
  duration?: number;
  /** Distance from the window's upper edge, when the usual place doesn't fit. */
  top?: string;
};

export type TipOptions = NoteProps & {
  /** Moves it out of the window's middle; usually the middle of what lies beside the left bar is taken. */
  offsetX?: string;
  /** A link at its end. */
  operateDesc?: string;
  operateHandler?: (tip: Note) => void;
};

/** What stands on view for a moment. */
export type Note = { readonly id: string; readonly close: () => void };

export type SuperDialogOptions = {
  message: string;
  position?: "top" | "middle" | "bottom";
  type?: "normal" | "scroll";
  customClass?: string;
  /** Classes of an icon before the text. */
  iconClass?: string;
  /** -1 stays until it is closed. */
  duration?: number;
};
type ShowSuperDialog = (options: SuperDialogOptions | string) => Pick<Note, "close">;

type LoadingOptions = {
  /** Covers the whole window, as it does without a target. */
  readonly fullscreen?: boolean;
  readonly target?: HTMLElement;
};

export type Messages = {
  /** A question. */
  readonly confirm: (options: BoxOptions) => Promise<BoxAnswer>;
  /** Something to be noted, with one button. */
  readonly alert: (options: BoxOptions) => Promise<BoxAnswer>;
  readonly msgbox: (options: BoxOptions) => Promise<BoxAnswer>;
  readonly closeById: (id: string) => void;
  readonly closeAll: () => void;
  /** How something has ended. The next one takes its place. */
  readonly toast: (options: NoteProps) => Note;
  /** The same in passing, with a link if need be; several may stand at once. */
  readonly tips: (options: TipOptions) => Note;
  /** A line over the middle of the window, with nothing to press. */
  readonly superDialog: ShowSuperDialog & Readonly<Record<"normal" | "scroll", ShowSuperDialog>>;
  readonly loading: (options?: LoadingOptions) => Pick<Note, "close">;
};
