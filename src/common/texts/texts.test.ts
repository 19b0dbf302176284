import { readdir, readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { parse, type SFCTemplateBlock } from "vue/compiler-sfc";
import ts from "typescript";
import { expect, test } from "vitest";
import { en } from "@/common/texts/en";
import { zhTW } from "@/common/texts/zh-TW";

const sources = fileURLToPath(new URL("../..", import.meta.url));
/** Only developers see them, or nobody does; regions are named by the system. Texts of the local service get their rows with the pages that show them, but for message boxes. */
const unread =
  /\.test\.ts$|\/(countryCodes|emoji)\.ts$|\.fixture\.ts$|\/gallery\/|\/texts\/|^node\/(?!.*\/(DriveBoxes|otherCopies)\.ts$)/;
/** Parts of a text that is put together, or that others are searched for. */
const parts = new Set([
  "周",
  "阿八嚓哒妸发旮哈讥咔垃妈拏噢妑七呥仨它穵夕丫帀",
  "日一二三四五六",
  "截图和草图",
  "企业",
  "单位",
  "团队",
  "同事",
  "成员",
  "[自定义表情]",
]);
const chinese = /[\u4e00-\u9fff]/;

/** The texts of a script, without comments and what goes into reports. */
function textsOfScript(code: string): string[] {
  const found: string[] = [];
  const source = ts.createSourceFile("a.ts", code, ts.ScriptTarget.Latest);
  const visit = (node: ts.Node): void => {
    if (ts.isPropertyAssignment(node) && node.name.getText(source) === "report") return;
    if (ts.isStringLiteralLike(node) || ts.isTemplateHead(node) || ts.isTemplateMiddleOrTemplateTail(node)) found.push(node.text);
    if (ts.isPropertyAssignment(node) && ts.isIdentifier(node.name)) found.push(node.name.text);
    ts.forEachChild(node, visit);
  };
  visit(source);
  return found;
}

type TemplateNode = NonNullable<SFCTemplateBlock["ast"]>["children"][number];

/** What a template says by itself, and what its expressions do. */
function textsOfTemplate(nodes: readonly TemplateNode[]): string[] {
  return nodes.flatMap((node): string[] => {
    if (node.type === 2) return [node.content.trim()];
    if (node.type === 5) return textsOfScript(node.content.loc.source);
    if (node.type !== 1) return [];
    const props = node.props.flatMap((prop) =>
      prop.type === 6 ? [prop.value?.content ?? ""] : textsOfScript(prop.exp ? `(${prop.exp.loc.source})` : ""),
    );
    return [...props, ...textsOfTemplate(node.children)];
  });
}

function textsOf(file: string, code: string): string[] {
  if (!file.endsWith(".vue")) return textsOfScript(code);
  const { template, script, scriptSetup } = parse(code).descriptor;
  return [script, scriptSetup]
    .flatMap((block) => textsOfScript(block?.content ?? ""))
    .concat(textsOfTemplate(template?.ast?.children ?? []));
}

test("every text that a member can read is there in each language", async () => {
  const missing: string[] = [];
  for (const file of await readdir(sources, { recursive: true })) {
    if (!/\.(ts|vue)$/.test(file) || unread.test(file)) continue;
    const texts = textsOf(file, await readFile(`${sources}/${file}`, "utf8")).filter(
      (text) => chinese.test(text) && !parts.has(text),
    );
    missing.push(...texts.filter((text) => !(text in zhTW && text in en)).map((text) => `${file}: ${text}`));
  }
  expect(missing).toEqual([]);
});

test("no language leaves out a value, and none has a text without words", () => {
  const says = (text: string, key: string): boolean => (key.match(/\{\w+\}/g) ?? []).every((value) => text.includes(value));
  const wrong = [zhTW, en].flatMap((table) =>
    Object.entries(table).filter(([key, text]) => {
      const choices = text.split(" | ");
      // Where there are three, the first one is for none, and need not say how many.
      return text === "" || !choices.slice(choices.length === 3 ? 1 : 0).every((choice) => says(choice, key));
    }),
  );
  expect(wrong).toEqual([]);
  expect(Object.entries(en).filter(([, text]) => chinese.test(text))).toEqual([]);
});

test("no text stands in two tables, where the later one would win", async () => {
  const files = (await readdir(`${sources}/common/texts/en`)).filter((name) => name !== "index.ts");
  const tables = await Promise.all(files.map((name) => import(`./en/${name.replace(/\.ts$/, "")}.ts`)));
  const keys = tables.flatMap((table) => Object.values<object>(table).flatMap((texts) => Object.keys(texts)));
  expect(keys.filter((key, index) => keys.indexOf(key) !== index)).toEqual([]);
});
