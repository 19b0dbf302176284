import { onScopeDispose, type Component } from "vue";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import type { Opened, PropsOf } from "@/renderer/components/overlay/stage";

/** Our dialogs over a document that may want to be in their place. */
export function useDocumentDialogs() {
  const { openDialog } = useDialogs();
  let opened: Opened | undefined;
  let focused: HTMLElement | undefined;

  const topDialog = (): HTMLElement | undefined =>
    [...document.querySelectorAll<HTMLElement>("[role=dialog], [role=alertdialog]")].at(-1);

  const noteFocus = ({ target }: FocusEvent): void => {
    if (target instanceof HTMLElement && topDialog()?.contains(target)) focused = target;
  };
  /** For some seconds after a click a document may take the focus, and would hear what is typed here. */
  const takeFocusBack = (): void => {
    // At once it would have no effect.
    setTimeout(() => {
      const dialog = topDialog();
      if (!dialog || !(document.activeElement instanceof HTMLIFrameElement)) return;
      (focused && dialog.contains(focused) ? focused : dialog).focus({ preventScroll: true });
    });
  };
  window.addEventListener("focusin", noteFocus);
  window.addEventListener("blur", takeFocusBack);
  onScopeDispose(() => {
    window.removeEventListener("focusin", noteFocus);
    window.removeEventListener("blur", takeFocusBack);
  });

  /** One at a time: nothing while another one is open. */
  function showDialog<C extends Component>(component: C, props: PropsOf<C>): Opened | undefined {
    if (opened || topDialog()) return undefined;
    if (document.fullscreenElement) void document.exitFullscreen(); // it would cover the dialog
    opened = openDialog(component, props);
    void opened.closed.then(() => (opened = undefined));
    return opened;
  }

  return { hasDialog: (): boolean => topDialog() !== undefined, showDialog };
}
