import type { BotCommand } from "@/common/contract/boardRecords";
import {
  childrenOf,
  isText,
  type BotCommandWord,
  type EditorValue,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { storageJson } from "@/renderer/pages/blackboard/storageJson";

export type Command = BotCommand & { readonly cmd: string };

const isCommand = (entry: BotCommand): entry is Command => Boolean(entry.cmd);
export const commandsOf = (bots: readonly BotCommand[] = []): readonly Command[] => bots.filter(isCommand);

/** The name of what is to be typed behind the command; "" when that is fixed. */
export const openParameter = ({ cmd_parm = "" }: Pick<BotCommand, "cmd_parm">): string =>
  /^\[([^\]]+)\]/.exec(cmd_parm)?.[1] ?? "";

export const wordOf = ({ cmd, cmd_parm = "", webhookid }: Command): BotCommandWord => ({
  type: "botcommand",
  cmd,
  cmdparm: cmd_parm,
  webhookid,
});

/** Typed whole, with a blank behind it, and still to be completed. */
export const findTyped = (text: string, commands: readonly Command[]): Command | undefined =>
  commands.find((command) => text === `${command.cmd} ` && openParameter(command) !== "");

/** The command word that stands there alone. */
export function bareCommand(value: EditorValue): BotCommandWord | undefined {
  const [before, word, after, ...more] = childrenOf(value);
  const isBlank = (child: typeof before): boolean => child !== undefined && isText(child) && child.text === "";
  return word && !isText(word) && word.type === "botcommand" && isBlank(before) && isBlank(after) && more.length === 0
    ? word
    : undefined;
}

const lastUsedKey = "useBot";
type LastUsed = Pick<BotCommand, "webhookid" | "cmd" | "cmd_parm">;
export const lastUsedCommand = (): LastUsed | undefined => storageJson.getValue<LastUsed>(lastUsedKey);
export const keepLastUsed = (command: Command): void => storageJson.setValue(lastUsedKey, command);

/** The command that a text gives to a bot, and what follows the command word. */
export type Order = { readonly command: Command; readonly parameter: string };

/** The one chosen from the list counts before others of that word. Nothing for a text that no bot understands: it is a post. */
export function isRobot(text: string, commands: readonly Command[], chosen?: Command): Order | undefined {
  const [, word, parameter = ""] = /^\/\s?([\w|\u4e00-\u9fa5]*)\s(.*)$/.exec(text) ?? [];
  if (!word) return undefined;
  const fits = ({ cmd, cmd_parm = "" }: Command): boolean =>
    cmd === `/${word}` && (cmd_parm === "" || openParameter({ cmd_parm }) !== "" || cmd_parm === parameter.trim());
  const command = [...(chosen ? [chosen] : []), ...commands].find(fits);
  return command && { command, parameter };
}

/** Where the bot answers. What was typed stays readable there: only signs that would end or change it are written otherwise. */
export const answerAddress = (url: string, code: string, parameter: string): string =>
  `${url}${url.includes("?") ? "&" : "?"}code=${code}&args=${parameter.replaceAll(/[&#%+]/g, encodeURIComponent)}`;
