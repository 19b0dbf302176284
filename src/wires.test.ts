/*
 * Reads the source code as text and fails when a declared message name has no speaker or no
 * listener. The code of each process is joined into one text without comments, patterns pull out
 * the names it uses, and the declared names are held against both sides. The lists in the
 * expectations are the loose ends that are accepted, so a name that gains its other end has to
 * leave its list too.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const source = fileURLToPath(new URL(".", import.meta.url));
/**
 * A name that stands only in a comment must not count as used. The space after the slashes spares
 * addresses inside strings.
 */
const read = (path: string): string => readFileSync(join(source, path), "utf8").replaceAll(/\/\*[^]*?\*\/|\/\/ .*/g, "");
const all = (text: string, pattern: RegExp): readonly string[] => Array.from(text.matchAll(pattern), ([, found = ""]) => found);

/**
 * It declares the channels, so among the pages' code it would make each of them look used. The
 * first test reads it separately.
 */
const eventsCenter = "renderer/platform/EventsCenter.ts";

/** Without what only tests and pictures need. */
const codeOf = (folder: string): string =>
  readdirSync(join(source, folder), { recursive: true, encoding: "utf8" })
    .map((path) => join(folder, path))
    .filter((path) => /\.(?:ts|vue)$/.test(path) && !/\.(?:test|fixture)\.ts$|\/gallery\//.test(path) && path !== eventsCenter)
    .map(read)
    .join("\n");

/** What code names: by its text, or as "TABLE.KEY", also where it takes the table apart. */
function namesIn(code: string): ReadonlySet<string> {
  // From "{ A, B: b } = TABLE;" come TABLE.A and TABLE.B; the local name b is dropped.
  const taken = Array.from(code.matchAll(/\{([^{}]*)\} = (\w+);/g), ([, keys = "", table]) =>
    all(keys, /(\w+)(?:: \w+)?\s*(?:,|$)/g).map((key) => `${table}.${key}`),
  );
  return new Set([...all(code, /["'](\w+)["']/g), ...all(code, /\b(\w+\.\w+)\b/g), ...taken.flat()]);
}

/**
 * A table is read up to its first closing brace, and only rows with a plain word in double quotes
 * count.
 */
const constants = Array.from(codeOf("common").matchAll(/const (\w+) = \{([^}]*)/g)).flatMap(([, table = "", rows = ""]) =>
  Array.from(rows.matchAll(/(\w+): "(\w+)"/g), ([, key, name = ""]) => ({ table, name, spelling: `${table}.${key}` })),
);
const constantsOf = (...tables: readonly string[]): readonly string[] =>
  constants.filter(({ table }) => tables.includes(table)).map(({ name }) => name);

function keysOf(path: string, type: string): readonly string[] {
  // This leans on the layout: the type ends at a brace that starts a line, and its keys are
  // indented by two spaces. A type that isn't found gives an empty list.
  const [, rows = ""] = new RegExp(`type ${type} = (.*?)\n\\}`, "s").exec(read(path)) ?? [];
  return all(rows, /^ {2}(?:readonly )?"?(\w+)"?:/gm);
}

/** Those that nobody says, or nobody listens for. */
function looseOf(wires: readonly string[], said: ReadonlySet<string>, heard: ReadonlySet<string>): readonly string[] {
  // An empty list means that a pattern no longer fits the source; without this check the test
  // could pass with nothing compared.
  expect(wires).not.toEqual([]);
  return wires.filter((wire) => {
    const spellings = [wire, ...constants.filter(({ name }) => name === wire).map(({ spelling }) => spelling)];
    return [said, heard].some((names) => !spellings.some((spelling) => names.has(spelling)));
  });
}

const [shell, service, pages] = [codeOf("main"), codeOf("node"), codeOf("renderer")];
const [byShell, byService, byPages] = [namesIn(shell), namesIn(service), namesIn(pages)];

// A new name with one end only is a mistake. These belong to the protocols; nobody misses anything without their other end.
test("what one process tells another is heard there", () => {
  // A channel is heard only if the pages use its member of EventsCenter. It may be written as
  // TABLE.KEY, which looseOf knows as a spelling.
  const listeners = Array.from(read(eventsCenter).matchAll(/(\w+): channel\("?([\w.]+)/g), ([, member = "", channel = ""]) =>
    byPages.has(`EventsCenter.${member}`) || byPages.has(member) ? [channel] : [],
  );
  const channels = keysOf("common/constants/windowMessages.ts", "WindowMessages");
  expect(looseOf(channels, new Set([...byShell, ...byService, ...byPages]), new Set(listeners.flat()))).toEqual([
    "cookieChanged",
    "HalyxAppOnlineChange",
    "MSG_WINDOW_NIMBRA_FOCUS",
    "halyx_completeComment",
    "1",
    "RecentFileItemUpdate",
    "MainOrDrive_NoticeTo_Preview",
    "MSG_FILE_OPEN",
    "open_lettrio",
    "schema_change",
    "open_schema_url",
    "lettrio_unlockScreen",
    "lettrio_windowMax",
    "lettrio_windowMin",
    "lettrio_windowFocus",
    "lettrio_windowBlur",
    "MSG_WINDOW_LETTRIO_ENTERFULLSCREEN",
    "MSG_WINDOW_LETTRIO_LEAVEFULLSCREEN",
  ]);

  expect(looseOf(constantsOf("SSE_TYPE", "MSG_FILE", "PREVIEW_FILE", "MSG_OPERATION"), byService, byPages)).toEqual([
    "CONTACT_SUCCESS",
    "CONTACT_FAIL",
    "file_delete_error",
    "file_copy_error",
    "file_move_error",
    "PREVIEW_FILE_FILE_ADD",
    "PREVIEW_FILE_FILE_UPDATE",
    "PREVIEW_FILE_FILE_DELETE",
  ]);

  expect(looseOf(constantsOf("pageChannels"), byPages, byShell)).toEqual([]);
});

test("what the parts of a page tell one another is heard", () => {
  // All quoted words before the first comma count, so a choice between two names says both.
  const said = new Set(all(pages, /\bemit\(([^,;]*)/g).flatMap((name) => all(name, /["'](\w+)["']/g)));
  const heard = new Set(all(pages, /\b(?:on|once)\(\s*["'](\w+)["']/g));
  expect(looseOf(keysOf("renderer/bus/busEvents.ts", "BusEvents"), said, heard)).toEqual(["mouseleave"]);
  expect(looseOf(keysOf("renderer/pages/blackboard/boardEvents.ts", "BoardEvents"), said, heard)).toEqual([
    "blackboard_win_focus",
    "blackboard_win_close",
    "re_edit",
  ]);
});
