export const SqliteUtils = {
  /**
   * Makes a text fit to stand inside a LIKE pattern whose escape character is "/". Single quotes come out doubled, as in an
   * SQL text: who binds the pattern takes every second one out again.
   */
  sqliteEscape(text: string): string {
    return text
      .replaceAll("/", "//")
      .replace(/'+/g, (quotes) => (quotes.length % 2 === 1 ? `${quotes}'` : quotes))
      .replace(/[%_[\]&()]/g, "/$&");
  },
};
