/*
 * Keeps one piece of content in memory: a write replaces it whole, and the readers give back
 * single kinds of it. A kind that the last write left out reads as empty text, an empty list or
 * empty bytes, not as undefined.
 */
import type { Clipboard, ClipboardContent } from "@/desktop/types";

/** A clipboard that only this process knows: all there is without a display, and our own half of the system's one. */
export class HeldClipboard implements Clipboard {
  private content: ClipboardContent = {};

  readText(): string {
    return this.content.text ?? "";
  }

  readHtml(): string {
    return this.content.html ?? "";
  }

  readRtf(): string {
    return this.content.rtf ?? "";
  }

  readBookmark(): { readonly title: string; readonly url: string } {
    return this.content.bookmark ?? { title: "", url: "" };
  }

  readImage(): string {
    return this.content.image ? pngAddress(this.content.image) : "";
  }

  readFiles(): readonly string[] {
    return this.content.files ?? [];
  }

  has(format: string): boolean {
    // Own keys alone count: a format called "toString" must not be found on the prototype of the
    // record.
    return Object.hasOwn(this.content.formats ?? {}, format);
  }

  readFormat(format: string): Uint8Array {
    return this.has(format) ? (this.content.formats?.[format] ?? new Uint8Array()) : new Uint8Array();
  }

  async write(content: ClipboardContent): Promise<void> {
    // Nothing is merged: after a write that holds an image alone, readText gives "" again.
    this.content = content;
  }
}

export const pngAddress = (png: Uint8Array): string => `data:image/png;base64,${Buffer.from(png).toString("base64")}`;
