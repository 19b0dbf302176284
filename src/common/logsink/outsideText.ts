import { escapeCharacters } from "@/common/logsink/substrLog";

/** A text that somebody outside has chosen, for a log line: it neither fills the log nor begins a line of its own. */
export function outsideText(text: unknown, longest = 100): string {
  const whole = typeof text === "string" ? text : String(text);
  return escapeCharacters(whole.length > longest ? `${whole.slice(0, longest - 1)}…` : whole);
}
