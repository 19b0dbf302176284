/** The address when it leads to a page outside; a window of ours follows nothing else that it is handed. */
export function outsideAddress(text: string | null): string | undefined {
  if (!text || !URL.canParse(text)) return undefined;
  const { protocol, href } = new URL(text);
  return protocol === "http:" || protocol === "https:" ? href : undefined;
}
