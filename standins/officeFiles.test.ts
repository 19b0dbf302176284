/*
 * Feeds the readers small zip files that hold just the parts they look up, so every expected text
 * can be traced to a piece of XML.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { readDocument, readSheets, readSlides } from "./officeFiles";

const pack = (parts: Readonly<Record<string, string>>): Uint8Array =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([path, xml]) => [path, strToU8(`<?xml version="1.0"?>${xml}`)])));
const relation = (id: string, target: string): string => `<Relationship Target="${target}" Id="${id}" Type="x"/>`;

test("reads the paragraphs of a document, of whatever runs they are made", () => {
  const runs = '<w:r><w:rPr><w:b/></w:rPr><w:t>第一章</w:t></w:r><w:r><w:t xml:space="preserve"> A &amp; B &#8220;</w:t></w:r>';
  // The properties element w:pPr starts with the same letters as w:p but must not count as a
  // paragraph. The empty w:p does count, and gives "".
  const document = `<w:document><w:body><w:p w:rsidR="1"><w:pPr/>${runs}</w:p><w:p/></w:body></w:document>`;
  expect(readDocument(pack({ "word/document.xml": document }))).toEqual(["第一章 A & B “", ""]);
});

test("reads slides and sheets in the order in which they are shown, with every cell in its place", () => {
  const slide = (text: string): string => `<p:sld><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`;
  // The list names b before a, against the order of ids and file names, so slide 2 comes first.
  // One target starts at the root of the zip, the other is relative to "ppt".
  const slides = pack({
    "ppt/presentation.xml": '<p:sldIdLst><p:sldId id="9" r:id="b"/><p:sldId id="3" r:id="a"/></p:sldIdLst>',
    "ppt/_rels/presentation.xml.rels": relation("a", "slides/slide1.xml") + relation("b", "/ppt/slides/slide2.xml"),
    "ppt/slides/slide1.xml": slide("一"),
    "ppt/slides/slide2.xml": slide("二"),
  });
  expect(readSlides(slides)).toEqual([["二"], ["一"]]);

  // Row 1 and cell B2 are left out and must come back empty. The 1 in A2 is an index, which picks
  // the second shared string, joined from two runs.
  const cells = '<row r="2"><c r="A2" t="s"><v>1</v></c><c r="C2"><v>3.5</v></c></row>';
  const sheets = pack({
    "xl/workbook.xml": '<sheets><sheet name="成本" sheetId="1" r:id="a"/></sheets>',
    "xl/_rels/workbook.xml.rels": relation("a", "worksheets/sheet1.xml"),
    "xl/worksheets/sheet1.xml": `<sheetData>${cells}<row r="3"><c r="A3" t="inlineStr"><is><t>x</t></is></c></row></sheetData>`,
    "xl/sharedStrings.xml": "<sst><si><t>a</t></si><si><r><t>物</t></r><r><t>料</t></r></si></sst>",
  });
  expect(readSheets(sheets)).toEqual([{ name: "成本", rows: [[], ["物料", "", "3.5"], ["x"]] }]);
});
