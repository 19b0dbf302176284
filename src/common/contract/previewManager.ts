import { Call } from "@/common/contract/call";

/** A file in one of its versions. */
type FileContent = { readonly fileId: string; readonly storeId: string };

export const PreviewManager = {
  /** The address of the page that the server has made of it; "" when there is none, or not yet. */
  preview: new Call<(content: FileContent & { readonly password?: string }) => Promise<string>>({ secret: [0] }),
  /** A page that a password has opened stays no longer than it is on view. */
  forgetPage: new Call<(address: string) => Promise<void>>(),
  /** Lets the server make the page; `url` shows it there, or says how far that is. */
  convert: new Call<(content: FileContent) => Promise<{ readonly url?: string }>>(),
  /** Where that version of a picture lies that was fetched for the preview; "" when it was not. */
  getDownloadImagePath: new Call<(storeId: string, fileName: string) => Promise<string>>(),
  /** The folder of those pictures. */
  getLocalImagePath: new Call<() => Promise<string>>(),
};
