/** Where a post is shown: "" in the list of its board. */
export type PostPlace = "" | "postDetail" | "PostWithOwner" | "taskDetail";
