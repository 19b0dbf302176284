/*
 * Holds the writer and the reader of document addresses to each other. One table of paths and
 * pages is run in both directions, so a change to one side alone fails. The second test covers
 * what the reader alone has to cope with: other letter case, doubled names and paths that it must
 * refuse.
 */
import { expect, test } from "vitest";
import { documentAddressOf, readDocumentAddress, type DocumentPage } from "@/common/wire/documents";

const server = "https://drive.test:8443";
const service = `${server}/cgi-bin/doc`;

/**
 * Paths are compared as text, so the order and the encoding of parameters count: the id "w2_a&b"
 * must come out as "w2_a%26b".
 */
const pages: ReadonlyArray<readonly [path: string, page: DocumentPage]> = [
  ["/scrivo/word?docid=w2_a%26b&scode=s", { page: "document", kind: "word", id: "w2_a&b", shareCode: "s" }],
  ["/hx/excel?docid=12_hx", { page: "document", kind: "excel", id: "12_hx" }],
  ["/formcol/share?form_id=c2_1", { page: "form", id: "c2_1" }],
  [
    "/formcol/home?extra_data=%7B%7D#/create?from=lettrioApp&room_name=a%23b&c%26d=e",
    { page: "newForm", extraData: "{}", options: { from: "lettrioApp", room_name: "a#b", "c&d": "e" } },
  ],
  ["/s?k=c", { page: "shareLink", code: "c" }],
  ["/read_template?tpl_name=excel_desktop", { page: "frame", kind: "excel" }],
];
test.each(pages)("%s is written and read alike", (path, page) => {
  expect(documentAddressOf(server, page)).toBe(service + path);
  expect(readDocumentAddress(service + path)).toEqual(page);
});

// An exact "docid" wins over an earlier "DOCID", and of two exact ones the first, hence "w2_2".
// "12_hx" is refused because its path names the newer engine.
test("letter case does not count, and what lies beside the service is none of its pages", () => {
  expect(readDocumentAddress(`${server}/CGI-BIN/doc/Scrivo/Word?DocId=W2_1`)).toMatchObject({ kind: "word", id: "W2_1" });
  expect(readDocumentAddress(`${service}/scrivo/word?DOCID=w2_1&docid=w2_2&docid=w2_3`)).toMatchObject({ id: "w2_2" });
  for (const other of [
    "/scrivo/word?docid=w2_1",
    "/cgi-bin/doc/scrivo/word?docid=12_hx",
    "/cgi-bin/doc/scrivo/word/x?docid=w2_1",
  ])
    expect(readDocumentAddress(server + other)).toBeUndefined();
});
