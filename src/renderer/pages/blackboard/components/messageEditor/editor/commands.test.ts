/*
 * Checks how typed text is read in the message editor: which list it opens, which bot or window
 * command it stands for, and what address a bot's answer gets. The bot commands built at the top
 * are shared, and no test changes them.
 */
import { expect, test } from "vitest";
import {
  answerAddress,
  findTyped,
  isRobot,
  type Command,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import { findTrigger } from "@/renderer/pages/blackboard/components/messageEditor/editor/findTrigger";
import { readLabCommand } from "@/renderer/pages/blackboard/components/messageEditor/editor/labCommands";

const command = (cmd: string, cmd_parm = "", webhookid = "1"): Command => ({ vid: "1", name: "bot", webhookid, cmd, cmd_parm });
const weather = command("/天气", "[城市]");
/**
 * Two bots share /build, each with a fixed parameter, so only what follows the word tells them
 * apart.
 */
const nightly = command("/build", "nightly");
const release = command("/build", "release", "2");
const commands = [weather, nightly, release];

// The length covers the sign and its keyword, so "a@李" gives 2; for a command the slash is part of
// the keyword.
test.each([
  { text: "a@李", isBeginning: true, want: { kind: "mention", keyword: "李", length: 2 } },
  { text: "one #", isBeginning: true, want: { kind: "hash", keyword: "", length: 1 } },
  { text: "#a@b", isBeginning: true, want: { kind: "mention", keyword: "b", length: 2 } },
  { text: "@李 ", isBeginning: true, want: undefined },
  { text: "/we", isBeginning: true, want: { kind: "botcommand", keyword: "/we", length: 3 } },
  { text: "/we", isBeginning: false, want: undefined },
  { text: "see /we", isBeginning: true, want: undefined },
])("$text opens a list: $want.kind", ({ text, isBeginning, want }) => expect(findTrigger(text, isBeginning)).toEqual(want));

// The pattern wants a blank behind the word and a single line after it, so a bare "/天气" and the
// text with a line break stay posts. "/build other" fits neither fixed parameter.
test.each([
  { text: "/天气 上海 明天", want: { command: weather, parameter: "上海 明天" } },
  { text: "/build release", want: { command: release, parameter: "release" } },
  { text: "/build other", want: undefined },
  { text: "/天气", want: undefined },
  { text: "/天气 上海\n明天", want: undefined },
  { text: "天气 上海", want: undefined },
])("a bot gets $text, or it is a post", ({ text, want }) => expect(isRobot(text, commands)).toEqual(want));

test("of two bots with one command the chosen one gets it", () => {
  const other = command("/天气", "[城市]", "9");
  expect(isRobot("/天气 上海", [weather, other], other)?.command).toBe(other);
  // The chosen command is only tried first: its word is /天气, so the search goes on to release.
  expect(isRobot("/build release", commands, other)?.command).toBe(release);
});

test("only a command that waits for something becomes a sign of its own", () => {
  expect(findTyped("/天气 ", commands)).toBe(weather);
  expect(findTyped("/build ", commands)).toBeUndefined();
  expect(findTyped("/天气", commands)).toBeUndefined();
});

test("a parameter reaches the bot's page whole", () => {
  // Blanks stay as they are. The signs are replaced in one pass, so the % of %26 is not encoded
  // again.
  expect(answerAddress("https://a.example/b?c=1", "7", "R&D #4 50%+")).toBe(
    "https://a.example/b?c=1&code=7&args=R%26D %234 50%25%2B",
  );
  expect(answerAddress("https://a.example/b", "7", "")).toBe("https://a.example/b?code=7&args=");
});

// toString is a name that plain objects inherit; it must not count as a setting.
test.each([
  ["/blackboard showfloor on", { hide_floor: 0 }],
  ["/blackboard darkmode off", { dark_mode: 0 }],
  ["/blackboard toString on", undefined],
  ["/blackboard darkmode on now", undefined],
])("%s sets %o", (text, lab) => expect(readLabCommand(text)?.lab).toEqual(lab));

test("other commands of the window have to be written as they are", () => {
  expect(readLabCommand("/blackboard log")?.key).toBe("upload_log");
  expect(readLabCommand("/blackboard tasks")?.key).toBe("enable_task");
  expect(readLabCommand("/blackboard  log")).toBeUndefined();
});
