/** Texts by their simplified-Chinese form, which is what the code writes. */
export type Texts = Readonly<Record<string, string>>;
export type TextValues = Readonly<Record<string, string | number>> | ReadonlyArray<string | number>;

export type Translator = {
  /** Fills `{name}` with the value of that name, `{0}` with the first of a list. A text that is in no table stays as it is. */
  readonly translate: (key: string, values?: TextValues) => string;
  /** Of a text that holds choices between " | ", the one for the count. */
  readonly translatePlural: (key: string, count: number, values?: TextValues) => string;
};

export const createTranslator = (find: (key: string) => string | undefined): Translator => ({
  translate: (key, values) => fillIn(find(key) ?? key, values),
  translatePlural: (key, count, values) => fillIn(choose((find(key) ?? key).split(" | "), count), values),
});

/** Three choices are for none, one and many, two for one and all else. */
function choose([first = "", second = first, third]: readonly string[], count: number): string {
  if (third === undefined) return count === 1 ? first : second;
  return [first, second][count] ?? third;
}

function fillIn(text: string, values: TextValues | undefined): string {
  if (!values) return text;
  return text.replaceAll(/\{(\w+)\}/g, (mark, name: string) =>
    String((values as Readonly<Record<string, string | number>>)[name] ?? mark),
  );
}
