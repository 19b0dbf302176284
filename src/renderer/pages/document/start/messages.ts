/** What the start script in a document and our page around it say to each other. */

/** From the document. It is forged until it is checked. */
export type DocumentCall = { readonly id: number; readonly method: string; readonly args: readonly unknown[] };

/** To the document: answers, and what it is told. The mark keeps them from the page's own listeners. */
export type HostMessage = { readonly lettrio: true } & (
  | { readonly id: number; readonly value?: unknown; readonly error?: string }
  | HostEvent
);

export type HostEvent =
  | { readonly event: "network_change"; readonly value: boolean }
  | { readonly event: "url_change"; readonly value: { readonly url: string; readonly startTime: number } }
  /** Somebody has changed who may open a document of the first generation. */
  | { readonly event: "permission_change"; readonly value: { readonly docId: string; readonly docAuth: number } };

/** What the document's page says of itself. */
export type PageSettings = Readonly<Record<"mainKey" | "authorVid" | "fileName" | "vid", string>>;

/** How a refused or failed call is answered. */
export type Failure = { readonly err_msg?: string; readonly err_code?: number };
export const isFailure = (answer: unknown): answer is Failure =>
  typeof answer === "object" && answer !== null && ("err_msg" in answer || "err_code" in answer);
