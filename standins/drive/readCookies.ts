export type Cookies = Readonly<Record<string, string>>;

export const readCookies = (header: string): Cookies =>
  Object.fromEntries(
    header
      .split(";")
      .filter((pair) => pair.includes("="))
      .map((pair) => [pair.slice(0, pair.indexOf("=")).trim(), pair.slice(pair.indexOf("=") + 1).trim()]),
  );
