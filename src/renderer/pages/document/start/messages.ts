/** What the start script in a document and our page around it say to each other. */

/** From the document. It is forged until it is checked. */
export type DocumentCall = { readonly id: number; readonly method: string; readonly args: readonly unknown[] };

/** To the document: answers, and what it is told. The mark keeps them from the page's own listeners. */
export type HostMessage = { readonly lettrio: true } & (
  | { readonly id: number; readonly value?: unknown; readonly error?: string }
  | { readonly event: "network_change"; readonly value: boolean }
  | { readonly event: "url_change"; readonly value: { readonly url: string; readonly startTime: number } }
);
