import { halyxPictureHost } from "@/common/packageFacts";

/** Halyx names a host that stands for the company's own server; `driveServer` is scheme, host and port of that. */
export function pictureAddress(address: string, driveServer: string): string {
  const placeholder = [`http://${halyxPictureHost}`, `https://${halyxPictureHost}`].find((prefix) => address.startsWith(prefix));
  return placeholder && driveServer ? driveServer + address.slice(placeholder.length) : address;
}
