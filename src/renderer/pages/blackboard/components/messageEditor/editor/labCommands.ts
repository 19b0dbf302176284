import { labSwitchTable } from "@/renderer/pages/blackboard/labSwitchTable";

export type LabCommand = {
  /** Of the table's entry. */
  readonly key: string;
  /** What a switch is set to. */
  readonly lab?: Readonly<Record<string, number>>;
  /** Names it in reports. */
  readonly text: string;
};

/** Nothing for a text that is posted like any other. */
export function readLabCommand(typed: string): LabCommand | undefined {
  const text = typed.replaceAll(/\s/g, " ");
  const [, state] = / (on|off)$/.exec(text) ?? [];
  const command = state ? text.replace(/\w+$/, "on|off") : text;
  const entry = labSwitchTable.find((one) => one.command === command);
  if (!entry) return undefined;
  const { key, onAt } = entry;
  if (onAt === undefined) return { key, text };
  return { key, lab: { [key]: state === "on" ? onAt : 1 - onAt }, text: `/${key} ${state}` };
}
