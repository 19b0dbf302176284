/*
 * Decides which card component draws a message in the notify centre. The choice falls through in a
 * fixed order: a recall, a request for access, a type listed in the map, a page record, then plain
 * text with or without a link. What fits none of these gets the card for unsupported messages, so
 * a caller has a name from `cards` for whatever message it holds.
 */
import type { Component } from "vue";
import type { NotifyMessage } from "@/common/contract/notifyManager";
import { MessageType } from "@/common/wire/messages";
import NotifyMessageAtCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageAtCard.vue";
import NotifyMessageH5Card from "@/renderer/pages/notifyCenter/cards/NotifyMessageH5Card.vue";
import NotifyMessageLinkTextCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageLinkTextCard.vue";
import NotifyMessageNormalCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageNormalCard.vue";
import NotifyMessageNotSupportCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageNotSupportCard.vue";
import NotifyMessageOperationCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageOperationCard.vue";
import NotifyMessageRecallCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageRecallCard.vue";
import NotifyMessageTextCard from "@/renderer/pages/notifyCenter/cards/NotifyMessageTextCard.vue";

export const cards = {
  NotifyMessageRecallCard,
  NotifyMessageOperationCard,
  NotifyMessageNormalCard,
  NotifyMessageAtCard,
  NotifyMessageH5Card,
  NotifyMessageLinkTextCard,
  NotifyMessageTextCard,
  NotifyMessageNotSupportCard,
} satisfies Readonly<Record<string, Component>>;

/**
 * Taken from the keys of `cards`, so a name in the map or in a return that has no component there
 * does not compile.
 */
type CardName = keyof typeof cards;

/** Kinds that have a card of their own, with the record that it draws. */
const byType: ReadonlyMap<number, readonly [CardName, keyof NotifyMessage]> = new Map([
  [MessageType.spaceEvent, ["NotifyMessageNormalCard", "card_message"]],
  [MessageType.documentShared, ["NotifyMessageNormalCard", "share_approve_card"]],
  [MessageType.fileForwarded, ["NotifyMessageNormalCard", "share_approve_card"]],
  [MessageType.documentMention, ["NotifyMessageAtCard", "at_message"]],
  [MessageType.boardMention, ["NotifyMessageAtCard", "white_board_card"]],
]);

/** Newer servers send kinds that this version does not know. */
export function cardOf(message: NotifyMessage): CardName {
  if (message.type === MessageType.recalled) return "NotifyMessageRecallCard";
  // Decided by the record and not by the type, and ahead of the map, so a listed type that carries
  // this record gets the operation card too.
  if (message.share_apply_card) return "NotifyMessageOperationCard";
  const [name, record] = byType.get(message.type) ?? [];
  // A listed type without its record stops here: even if it has a text, it does not fall through
  // to the text card.
  if (name && record) return message[record] ? name : "NotifyMessageNotSupportCard";
  if (message.h5_message) return "NotifyMessageH5Card";
  // An empty text counts as none, and then a link record alone does not help.
  if (!message.message) return "NotifyMessageNotSupportCard";
  return message.link_message ? "NotifyMessageLinkTextCard" : "NotifyMessageTextCard";
}
