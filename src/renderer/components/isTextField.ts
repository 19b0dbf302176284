const buttonTypes = new Set(["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"]);

/** What is typed there is text: single keys mean nothing else. */
export function isTextField(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !buttonTypes.has(target.type);
  return target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable);
}
