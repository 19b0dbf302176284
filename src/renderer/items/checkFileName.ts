type NameCheck = { readonly err: boolean; readonly msg: string };

/** Whether an entry may be called so; the message is to be translated. Spaces at the ends don't count. */
export function checkFileName(name: string): NameCheck {
  const text = name.trim();
  if (text === "") return { err: true, msg: "名称不能为空" };
  if (/[?"/\\<>*|:]/.test(text)) return { err: true, msg: '不能包含 ?"/\\<>*|: 等字符' };
  if (/^\.|\.$/.test(text)) return { err: true, msg: "不能用.字符开头或结尾" };
  return { err: false, msg: "" };
}
