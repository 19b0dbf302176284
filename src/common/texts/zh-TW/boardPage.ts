/**
 * Traditional Chinese for counting members from outside the team; `{x}` and `{n}` must stay.
 */
export const boardPage = {
  "{x}和{n}位团队外成员": "{x}和{n}位團隊外成員",
};
