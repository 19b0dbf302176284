import type { PostPicture } from "@/renderer/pages/blackboard/post/pictures";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { readBase64 } from "@/renderer/utils/readBase64";

const logger = new Logger("renderer/pages/blackboard/usePicturePreview");
const isPictureName = /\.(?:gif|jpe?g|tiff?|png|webp|bmp|ico)$/i;

/** The last part of a name, as that of a picture: a program that is called one would run. */
const pictureName = (name: string): string => {
  const last = name.split(/[/\\]/).at(-1) || String(Date.now());
  return isPictureName.test(last) ? last : `${last}.png`;
};

/** A name for the folder of one picture: others of the same name stay apart. */
async function digest(text: string): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text)));
  return Array.from(bytes.subarray(0, 12), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

async function fetchPicture(url: string): Promise<Blob> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`picture, ${response.status}`);
  return response.blob();
}

/** Copies of posts' pictures on this machine, for the system's viewer. */
export function usePicturePreview() {
  const { Api, Logic, getGlobal } = usePlatform();
  const tellFailure = useFailureNote();

  /** Answers where the copy lies. */
  async function savePreviewPicture({
    url,
    file_name,
    file_id,
  }: Pick<PostPicture, "url" | "file_name" | "file_id">): Promise<string> {
    const userData = await getGlobal("mainProcessModule").CommonController.getPath("userData");
    const path = `${userData}/bbpreview/${await digest(file_id)}/${pictureName(file_name)}`;
    return (await Api.writeFileBase64Str(path, await readBase64(await fetchPicture(url)))) ?? "";
  }

  async function previewImage(picture: PostPicture): Promise<void> {
    try {
      await Logic.openFileInSystem(await savePreviewPicture(picture));
    } catch (error) {
      logger.error("previewImage", error);
      tellFailure(error);
    }
  }
  return { previewImage, savePreviewPicture };
}
