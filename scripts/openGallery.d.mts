import type { Page } from "playwright-core";

export type OpenGallery = {
  readonly page: Page;
  readonly failures: readonly Error[];
  readonly show: (name?: string, language?: string) => Promise<void>;
  readonly close: () => Promise<void>;
};
export function openGallery(): Promise<OpenGallery>;
