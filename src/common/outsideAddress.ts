import { ownOrigin } from "@/common/ownOrigin";

/** The address when it leads to a page of the web. Pages of ours open by their names alone, never because a page outside says so. */
export function outsideAddress(text: string | null): string | undefined {
  if (!text || !URL.canParse(text)) return undefined;
  const { protocol, origin, href } = new URL(text);
  return (protocol === "http:" || protocol === "https:") && origin !== ownOrigin ? href : undefined;
}
