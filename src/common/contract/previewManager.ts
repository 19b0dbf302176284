import { Call } from "@/common/contract/call";

/** A file in one of its versions. */
type FileContent = { readonly fileId: string; readonly storeId: string };

export const PreviewManager = {
  /** The address of the page that the server has made of it; "" when it can't. */
  preview: new Call<(content: FileContent) => Promise<string>>(),
  convert: new Call<(content: FileContent) => Promise<object>>(),
  /** Where that version of a picture lies that was fetched for the preview; "" when it was not. */
  getDownloadImagePath: new Call<(storeId: string, fileName: string) => Promise<string>>(),
  /** The folder of those pictures. */
  getLocalImagePath: new Call<() => Promise<string>>(),
};
