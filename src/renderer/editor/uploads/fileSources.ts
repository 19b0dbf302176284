/*
 * Connects file inputs and a drop area to the same two callbacks. `ask` hears each change or drag
 * event first. For a change or a drop, a falsy answer keeps the files out; otherwise `add` gets
 * them as an array, along with the event's target.
 */
import { Logger } from "@/renderer/platform/Logger";

type Place = HTMLElement | string;
/** File inputs, or their ids. */
export type Picks = Place | readonly Place[];
export type DropTarget = Place;

type Add = (files: Iterable<File>, container: EventTarget | null) => void;
type Ask = (name: "change" | "drop" | "dragover" | "dragenter" | "dragleave", event: never) => unknown;

const elementOf = (place: Place): HTMLElement | null => (typeof place === "string" ? document.getElementById(place) : place);

export function listenToPicks(picks: Picks, ask: Ask, add: Add): void {
  for (const place of [picks].flat() as Place[]) {
    const input = elementOf(place);
    if (!(input instanceof HTMLInputElement) || input.type !== "file") {
      new Logger("renderer/editor/uploads/fileSources").warn("is not input of file");
      return;
    }
    input.addEventListener("click", () => (input.value = "")); // or the same file is no change
    input.addEventListener("change", (event) => {
      event.stopPropagation();
      // Copied into an array, because the next click resets the input and its list no longer holds
      // these files.
      if (ask("change", event as never)) add([...(input.files ?? [])], event.target);
    });
  }
}

export function listenToDrops(place: DropTarget, ask: Ask, add: Add): void {
  const target = elementOf(place);
  for (const name of ["dragover", "dragenter", "dragleave"] as const)
    target?.addEventListener(name, (event) => {
      // For dragover this is what makes a drop possible at all: by default the browser refuses it
      // and no drop event follows.
      event.preventDefault();
      ask(name, event as never);
    });
  target?.addEventListener("drop", (event) => {
    event.preventDefault();
    event.stopPropagation();
    if (ask("drop", event as never)) add([...(event.dataTransfer?.files ?? [])], event.target);
  });
}
