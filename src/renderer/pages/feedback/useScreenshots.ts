/*
 * Keeps the pictures a member adds to a feedback, from the choice of files to their addresses on
 * the server. add() checks and previews them, remove() drops one, and upload() sends them in
 * order, one after the other. All share one list, which is replaced and never changed in place,
 * since a shallowRef notices only a new array.
 */
import { onScopeDispose, shallowRef } from "vue";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePlatform } from "@/renderer/platform/platform";
import { readBase64 } from "@/renderer/utils/readBase64";

type Screenshot = {
  readonly file: File;
  /** Shows it here. */
  readonly url: string;
  /** Where the server keeps it, once it does: what has gone up stays there when a later step fails. */
  address?: string;
};

const mostPictures = 5;
const mostBytes = 10 * 1024 ** 2;
export const pictureKinds: readonly string[] = ["image/png", "image/jpeg"];

/** The pictures that go with a description. */
export function useScreenshots() {
  const { Api } = usePlatform();
  const { toast } = useMessages();
  const screenshots = shallowRef<readonly Screenshot[]>([]);
  const refuse = (message: string): void => void toast({ type: "error", message });

  function add(files: readonly File[]): void {
    // With four pictures there and three fitting files, free is 1 and only the first of them is
    // added. When some files are unfit and there are too many as well, only the message about the
    // kind and size is shown.
    const fitting = files.filter((file) => pictureKinds.includes(file.type) && file.size <= mostBytes);
    const free = mostPictures - screenshots.value.length;
    const added = fitting.slice(0, free).map((file) => ({ file, url: URL.createObjectURL(file) }));
    screenshots.value = [...screenshots.value, ...added];
    if (fitting.length < files.length) refuse("仅支持 10MB 以内的 PNG、JPEG 图片");
    else if (fitting.length > free) refuse("最多添加 5 张图片");
  }

  function remove(at: number): void {
    // A position past the end finds nothing, and the filter then leaves the list's contents as
    // they are.
    const [removed] = screenshots.value.slice(at, at + 1);
    if (removed) URL.revokeObjectURL(removed.url);
    screenshots.value = screenshots.value.filter((one) => one !== removed);
  }
  // An object URL holds its file in memory until it is revoked, so those still in the list are
  // released with the scope.
  onScopeDispose(() => screenshots.value.forEach(({ url }) => URL.revokeObjectURL(url)));

  /** Answers their addresses. */
  async function upload(): Promise<readonly string[]> {
    const addresses: string[] = [];
    for (const screenshot of screenshots.value) {
      const { file } = screenshot;
      // A picture that already has an address isn't read or sent again, which makes a second try
      // after a failure cheap.
      screenshot.address ??= await Api.feedbackUpload(file.name, await readBase64(file), file.type);
      if (!screenshot.address) throw new Error("the upload was called off");
      addresses.push(screenshot.address);
    }
    return addresses;
  }

  return { screenshots, canAdd: () => screenshots.value.length < mostPictures, add, remove, upload };
}
