import { vi } from "vitest";

/** Pictures that the page reads, which end when the test says so: `onload` or `onerror`. */
export function stubPictures(): readonly HTMLImageElement[] {
  const pictures: HTMLImageElement[] = [];
  class FakePicture {
    readonly naturalWidth = 3;
    readonly naturalHeight = 2;
    readonly decode = async (): Promise<void> => {};
    set src(_address: string) {
      pictures.push(this as unknown as HTMLImageElement);
    }
  }
  vi.stubGlobal("Image", FakePicture);
  return pictures;
}

function choose(root: ParentNode, field: string, names: readonly string[], type?: string): void {
  const chooser = root.querySelector<HTMLInputElement>(field)!;
  const files = names.map((name) => new File(["1"], name, { type }));
  Object.defineProperty(chooser, "files", { configurable: true, value: files });
  chooser.dispatchEvent(new Event("change"));
}
/** As the member does it in the system's dialog. */
export const choosePictures = (root: ParentNode, ...names: readonly string[]): void =>
  choose(root, "input[type=file][accept]", names, "image/png");
export const chooseFiles = (root: ParentNode, ...names: readonly string[]): void =>
  choose(root, "input[type=file]:not([accept])", names);
