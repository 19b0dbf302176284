/**
 * Traditional Chinese for the edited mark; its keys type the English table.
 */
export const posts = {
  "(已修改)": "(已編輯)",
};
