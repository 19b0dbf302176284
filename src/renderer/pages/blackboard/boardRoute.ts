/** No board, post or reply is "" or "0". */
export type BoardRoute = { readonly id: string; readonly postid: string; readonly replyid: string };

export const boardRoute = (id = "", postid = "0", replyid = "0") =>
  ({ name: "board", params: { id: id || "0", postid, replyid } }) as const;
