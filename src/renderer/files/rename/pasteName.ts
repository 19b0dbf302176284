/** A longer one is no ending but a name with a full stop in it. */
const longestEnding = 32;

/** The field would cut what is pasted at its end, and with the ending go the file's kind and the program that opens it. */
export function pasteName(event: ClipboardEvent): void {
  const field = event.target as HTMLInputElement;
  const { value, selectionStart, selectionEnd, maxLength } = field;
  const pasted = (event.clipboardData?.getData("text/plain") ?? "").replaceAll(/[\r\n]/g, "");
  const name = value.slice(0, selectionStart ?? 0) + pasted + value.slice(selectionEnd ?? 0);
  if (name.length <= maxLength) return;
  event.preventDefault();
  const ending = name.slice(name.lastIndexOf("."));
  const kept = !name.includes(".") || ending.length > longestEnding ? "" : ending;
  const stem = name.slice(0, maxLength - kept.length).replace(/[\uD800-\uDBFF]$/, ""); // half a sign
  field.value = stem + kept;
  field.setSelectionRange(stem.length, stem.length);
  field.dispatchEvent(new Event("input", { bubbles: true }));
}
