import type { LocationQuery } from "vue-router";

/** The chat from which the member has come to make a document. It goes with them from page to page. */
export const chatOf = ({ createFromConvId, createFromConvName }: LocationQuery) => ({ createFromConvId, createFromConvName });
