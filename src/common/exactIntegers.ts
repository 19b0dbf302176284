/**
 * An integer literal that a number may round, as the value of a key: from 17 digits on, or 16 that begin with 9. A quotation
 * mark after a letter, digit or "_" can only close a text.
 */
const longValue = /(\w":)(-?(?:\d{17,}|9\d{15}))(?=[,}\]])/g;

/** Ids of 64 bits in a JSON text become texts themselves, so that the platform's own reader keeps every digit. */
export const quoteLongValues = (json: string): string => json.replace(longValue, '$1"$2"');
