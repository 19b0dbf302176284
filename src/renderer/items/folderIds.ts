/** Views that are no folders of the server, where the id of a folder is expected. Each is compared as a whole. */
export const FOLDER_ID = {
  STAR: "⭐",
  /** Within one space or folder. */
  PARTIAL_SEACH: "🔎",
  SEARCH: "🔍",
  RECYCLE: "♻\u{fe0f}",
  DOCS: "📃",
} as const;
