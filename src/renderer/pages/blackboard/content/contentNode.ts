import type { Emoji } from "@/common/emoji";

/** What a post shows, ready to be drawn. What people and bots write is text in it, and never markup. */
export type ContentNode =
  | string
  | {
      readonly kind: "element";
      /** One of those that our Markdown makes. */
      readonly tag: string;
      /** Of a list that doesn't begin with 1. */
      readonly start?: number;
      /** What stands before a list's entry, where that is more than a dot: "3.", "+". */
      readonly mark?: string;
      readonly align?: string;
      readonly children: readonly ContentNode[];
    }
  /** What its writer says aside. */
  | { readonly kind: "comment"; readonly text: string }
  | { readonly kind: "link"; readonly url: string; readonly children: readonly ContentNode[] }
  /** "0" is everybody. The name is that of the day of writing. */
  | { readonly kind: "mention"; readonly vid: string; readonly name: string }
  | { readonly kind: "botMention"; readonly vid: string; readonly name: string }
  | { readonly kind: "emoji"; readonly emoji: Emoji }
  | { readonly kind: "board"; readonly id: string; readonly name: string };
