/**
 * Traditional Chinese for recent files and quick access, whose keys the English table must cover.
 */
export const recent = {
  最近浏览: "最近瀏覽",
  快速访问: "快速存取",
};
