/** The member is at this window. A hidden one keeps the focus. */
export const isWindowInUse = (): boolean => document.hasFocus() && !document.hidden;
