/*
 * Types the gallery session for TypeScript callers; `failures` fills up while pages run, until
 * `close`.
 */
import type { Page } from "playwright-core";

export type OpenGallery = {
  readonly page: Page;
  readonly failures: readonly Error[];
  readonly openPage: () => Promise<Page>;
  readonly show: (name?: string, language?: string, on?: Page) => Promise<void>;
  readonly close: () => Promise<void>;
};
export function openGallery(): Promise<OpenGallery>;
