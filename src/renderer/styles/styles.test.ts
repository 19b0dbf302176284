/*
 * Reads the source of the components as text and fails if a style block without attributes has a
 * selector that does not show where it belongs. Scoped blocks carry an attribute and are not
 * looked at.
 */
import { expect, test } from "vitest";

const sources: Readonly<Record<string, string>> = import.meta.glob("../**/*.vue", {
  query: "?raw",
  import: "default",
  eager: true,
});

/** All selectors of the style sheet, the names of animations among them. */
function selectorsOf(styles: string): string[] {
  // Comments go first, or their text would become part of a selector.
  const rules = styles.replaceAll(/\/\*[^]*?\*\//g, "").matchAll(/([^{};]+)\{/g);
  // Commas inside parentheses do not split: ":is(a, b), c" gives ":is(a, b)" and "c".
  return [...rules].flatMap(([, selectors = ""]) => selectors.split(/,(?![^(]*\))/)).map((selector) => selector.trim());
}

test("a component's styles reach no other component by accident", () => {
  const strays = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(/^<style>([^]*?)^<\/style>/gm)]
      .flatMap(([, styles = ""]) => selectorsOf(styles))
      .filter((selector) => !/[.#]\w+_|^(?:@keyframes nb_|@media|@container|from$|to$|\d+%$)/.test(selector))
      .map((selector) => `${file}: ${selector}`),
  );
  expect(strays, "scope the styles, or name a class that says where it belongs, as .nb_dialog does").toEqual([]);
});
