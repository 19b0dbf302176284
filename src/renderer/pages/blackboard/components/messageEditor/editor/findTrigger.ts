/** What a sign being typed opens: people, boards, or the commands of the board's bots. */
export type Trigger = {
  readonly kind: "mention" | "hash" | "botcommand";
  /** Of commands with the stroke that begins them. */
  readonly keyword: string;
  /** So many signs before the caret, the trigger's own among them. */
  readonly length: number;
};

const person = /@([\w|\u4e00-\u9fa5-]*)$/;
const board = /#([\w|\u4e00-\u9fa5-]*)$/;
const command = /^\/\s?[\w|\u4e00-\u9fa5]*$/;

/** `text` stands before the caret, as far as it is text alone; `isBeginning` when nothing stands before that. */
export function findTrigger(text: string, isBeginning: boolean): Trigger | undefined {
  for (const [kind, pattern] of [["mention", person] as const, ["hash", board] as const]) {
    const found = pattern.exec(text);
    if (found) return { kind, keyword: found[1] ?? "", length: found[0].length };
  }
  return isBeginning && command.test(text) ? { kind: "botcommand", keyword: text, length: text.length } : undefined;
}
