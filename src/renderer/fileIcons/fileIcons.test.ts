/*
 * Compares the icon classes that the program uses with those that `fileIconStyles` draws. The
 * classes come from calls of the class functions and from a search through the source texts;
 * whatever has no picture ends up in the list that must be empty, so a failure names it.
 */
import { expect, test } from "vitest";
import { FileType } from "@/renderer/items/DriveConstants";
import { fileIconStyles } from "@/renderer/fileIcons/fileIcons";
import { FileClassTable, getDocIconClass, getFileIconClass, getFilePreloadIconClass } from "@/renderer/items/fileClasses";

const sources: Readonly<Record<string, string>> = import.meta.glob("../**/*.{ts,vue}", {
  query: "?raw",
  import: "default",
  eager: true,
});

test("every class of a file's icon has a picture", () => {
  const pictures = [...fileIconStyles().matchAll(/\.(nb_\w+)\[class\*="([^"]+)"\]/g)].map(
    ([, family, name]) => `${family} ${name}`,
  );
  // The size is cut off first: `nb_file nb_file_zip48` is looked up as `nb_file nb_file_zip`.
  const isDrawn = (iconClass: string): boolean => {
    const [family, ...names] = iconClass.split(" ");
    return names.some((name) => pictures.includes(`${family} ${name.replace(/\d+h?$/, "")}`));
  };

  const extensions = Object.values(FileClassTable).map((list) => `a.${list.split(" ")[0]}`);
  const types = Object.values(FileType);
  const computed = [
    ...extensions.flatMap((name) => [getFileIconClass(name), getFilePreloadIconClass(name)]),
    ...types.flatMap((type) => [
      getDocIconClass(type, 48, { useLinkIcon: true }),
      getDocIconClass(type),
      getDocIconClass(type, 60, { withPlaceholder: true }),
    ]),
  ];
  // Finds names written out in full. One that goes on with `${` fails the lookahead and is left
  // out.
  const written = Object.entries(sources)
    .filter(([file]) => !file.endsWith(".test.ts"))
    .flatMap(([, source]) =>
      [...source.matchAll(/nb_(file|lettrio|preload|other|common) nb_\1_(?!icon_)[a-zA-Z_-]+\d*h?(?=["'` ])/g)].map(
        ([found]) => found,
      ),
    );
  expect([...computed, ...written].filter((iconClass) => !isDrawn(iconClass))).toEqual([]);
});
