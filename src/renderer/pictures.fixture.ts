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

/** As the member does it in the system's dialog. */
export function choosePictures(root: ParentNode, ...names: readonly string[]): void {
  const field = root.querySelector<HTMLInputElement>("input[type=file][accept]")!;
  const files = names.map((name) => new File(["1"], name, { type: "image/png" }));
  Object.defineProperty(field, "files", { configurable: true, value: files });
  field.dispatchEvent(new Event("change"));
}
