/*
 * Checks how new documents, forms and copies are named, placed, addressed and opened. openMaker
 * mounts a small component on a test page, with a shell that records opened windows and a service
 * that records requests and gives fixed answers. Each test then calls the composable and compares
 * what was asked and opened.
 */
import { expect, test, vi } from "vitest";
import { defineComponent } from "vue";
import { readDocumentAddress } from "@/common/wire/documents";
import { fileOf } from "@/renderer/files/operations/operations.fixture";
import { useNewDocuments } from "@/renderer/files/operations/useNewDocuments";
import { useI18n, type I18n } from "@/renderer/i18n/i18n";
import { openTestPage } from "@/renderer/testPage.fixture";

const server = "https://drive.test:8443";
const address = `${server}/cgi-bin/doc/scrivo/word?docid=w2_1&scode=c`;

async function openMaker({
  placeOnView,
  canOpen = true,
}: {
  placeOnView?: { spaceId: string; folderId: string };
  canOpen?: boolean;
}) {
  const asked: unknown[][] = [];
  const opened: Array<{ id: string; url: string; name?: string }> = [];
  // Filled in when the component is set up, because the composables have to be called there; read
  // them only after openTestPage has resolved.
  let making = {} as ReturnType<typeof useNewDocuments>;
  let i18n = {} as I18n;
  const Page = defineComponent(() => {
    i18n = useI18n();
    // Without a place the composable gets undefined rather than a function, so its fallback to the
    // member's own list is put to use.
    making = useNewDocuments(placeOnView && (() => placeOnView));
    return () => null;
  });
  const page = await openTestPage(Page, {
    shell: {
      modules: {
        loginAccount: { corpId: "8", vid: "5" },
        LettrioSchemaProtocolController: {
          openlettrio: async (document) => {
            if (!canOpen) throw new Error("no window");
            opened.push(document as (typeof opened)[number]);
            return undefined;
          },
        },
      },
    },
    service: (method, args) => {
      if (method === "RestManager.getAdminServerConfigExport") return { url: server };
      // These calls are answered before the recording, which keeps them out of the exact
      // comparisons of asked.
      if (/^ReportManager|customName$/.test(method)) return undefined;
      // Keeps the method's name without its manager: "DocManager.reportCreatePollaro" is recorded
      // as "reportCreatePollaro", followed by its arguments.
      asked.push([method.split(".")[1], ...args]);
      if (method.endsWith("copyDoc")) return { new_doc_id: "w2_2", doc_url: address };
      return { doc_id: "w2_1", doc_url: address, name: "made" };
    },
  });
  return { ...page, making, i18n, asked, opened };
}

test("a document is made in the folder on view, and opens with what its page is to know", async () => {
  const { making, asked, opened, i18n } = await openMaker({ placeOnView: { spaceId: "s", folderId: "s_d1" } });
  await making.createWord({ queryObject: { createFromConvName: "R&D #1" } });
  // The empty template and level 1 are the defaults.
  expect(asked).toEqual([["createWord", "无标题文档", "8", "s", "s_d1", "", 1]]);
  // The address already has a query, so the new pair is joined with "&", and the "&" and "#" in
  // its value must be escaped to stay inside it.
  expect(opened).toEqual([{ id: "w2_1", url: `${address}&createFromConvName=R%26D%20%231`, name: "made" }]);
  await i18n.speak("en");
  await making.createExcel({ spaceId: "other", tplId: "t", tplLevel: 3 });
  // A space given without a folder stands for both, hence "other" twice, and the folder on view is
  // not used.
  expect(asked[1]).toEqual(["createExcel", "Untitled spreadsheet", "8", "other", "other", "t", 3]);
});

test("a form's page gets its place, template and chat whole", async () => {
  const { making, asked, opened } = await openMaker({});
  // The room's name carries "&from=x" to prove that it can neither be cut short nor replace the
  // real from.
  const form = { tplId: "c2_7", roomId: "r&1", roomName: "研发 #1&from=x", formType: "vote" };
  await making.createPollaro(form);
  expect(readDocumentAddress(opened[0]?.url ?? "")).toEqual({
    page: "newForm",
    extraData: '{"father_id":"d.5.c","space_id":"d.5.c"}',
    options: {
      type: "template",
      templateId: "7",
      from: "lettrioApp",
      room_id: "r&1",
      room_name: form.roomName,
      form_type: "vote",
    },
  });
  // The address has the template as "7", while the report keeps the full "c2_7". Member 5 with no
  // folder on view gets the place d.5.c.
  const report = { spaceId: "d.5.c", fatherId: "d.5.c", tplId: "c2_7", tplLevel: 1 };
  // The report is sent without being awaited, so the test polls for it.
  await vi.waitFor(() => expect(asked).toEqual([["reportCreatePollaro", report]]));
});

test("a document that was made but does not open is told of, and not taken for a failure to make it", async () => {
  const { making } = await openMaker({ canOpen: false });
  // The window fails to open, yet the call resolves with the document made.
  await expect(making.createWord()).resolves.toMatchObject({ doc_id: "w2_1" });
  await making.duplicateOnlineFile(fileOf("1"));
  expect(document.body.textContent).toContain("打开失败，请重试");
});
