import type { Content } from "../storage/content";
import type { Entry } from "./space";

/** What a member has registered: its bytes come, or have come, under its store id. */
export type Upload = {
  readonly content: Content;
  readonly by: bigint;
  /** What its report has made: a file or its new version, and the version that a colleague was quicker with. */
  outcome?: { readonly file: Entry; readonly conflict?: Entry };
};

const textOf = ({ key, sha, md5, sizeBytes }: Omit<Content, "storeId">): string => [key, sha, md5, sizeBytes].join();

export class Uploads {
  private readonly byStoreId = new Map<string, Upload>();
  private readonly byContent = new Map<string, Upload>();

  add(upload: Upload): void {
    this.byStoreId.set(upload.content.storeId, upload);
    this.byContent.set(textOf(upload.content), upload);
  }

  find(storeId: string): Upload | undefined {
    return this.byStoreId.get(storeId);
  }

  /** The latest with the same bytes under the same key. */
  findSame(content: Omit<Content, "storeId">): Content | undefined {
    return this.byContent.get(textOf(content))?.content;
  }
}
