/**
 * Traditional Chinese for the window buttons, with keys that English must have too.
 */
export const windows = {
  最小化: "最小化",
  最大化: "最大化",
  向下还原: "還原",
};
