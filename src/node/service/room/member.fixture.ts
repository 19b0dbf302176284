import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { parseWithTextIds } from "@/node/model/logic_model/bigIntSafeJson";
import { FileUtils } from "@/node/service/fs/FileUtils";
import { encodeForm } from "@/node/model/logic_model/encodeForm";
import { HttpError } from "@/node/service/rest/HttpError";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import { DriveClient, LinkClient } from "../../../../standins/clients.fixture";
import type { Control } from "../../../../standins/control";
import { startStandins } from "../../../../standins";

export type TestMember = ReturnType<typeof createSpaceServices> & {
  readonly vid: string;
  readonly corpId: string;
  /** Has the run of the company's other members. */
  readonly control: Control;
  readonly colleague: string;
  readonly tables: TestTables;
  /** The company's folder in the drive folder. */
  readonly folder: string;
  /** For requests that other services make. */
  send(cgi: string, fields: object): Promise<unknown>;
  /** Holds back what the server has answered to a request. */
  beforeAnswer: (form: Readonly<Record<string, unknown>>) => Promise<void>;
  close(): Promise<void>;
};

/** The services of one member with stores and a drive folder of their own, and the drive server behind them. */
export async function openTestMember(): Promise<TestMember> {
  const profile = mkdtempSync(join(tmpdir(), "nb-member-"));
  const standins = await startStandins({ profile });
  const link = await LinkClient.open(standins.file);
  const drive = await DriveClient.signIn(link);
  const { data } = await link.ask("halyx_getVid");
  link.close();

  const [vid, corpId] = [
    drive.cookies["nimbra_uin"] ?? "",
    String((data["data"] as typeof data | undefined)?.["corpId"] ?? data["corpId"]),
  ];
  const tables = await openTestTables();
  Object.assign(tables.member, { vid, corpId });
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: corpId, name: "Acme", encodedCorpName: "Acme" }));
  const disk = new FileUtils(() => tables.member.driveRoot, { hideFile: () => {} });
  const session = {
    vlUin: vid,
    nimbraUin: vid,
    corpId,
    vid,
    vlSid: "",
    vlSkey: "",
    vlDataTicket: "",
    vlHxticket: "",
    vlUinPwd: "",
  };
  const rest = {
    async post(url: string, body: Readonly<Record<string, unknown>>, transform: (text: string) => unknown = parseWithTextIds) {
      const { text, ret } = await drive.post(url, encodeForm(body));
      await member.beforeAnswer(body);
      if (ret !== 0) throw new HttpError("refused", { ret, url });
      return transform(text) as { body: unknown };
    },
  };
  const { control } = standins;
  const colleague = (await control.members()).find((other) => other.vid !== vid)?.vid ?? "";
  const member: TestMember = {
    ...createSpaceServices({ rest, account: { session }, member: tables.member, tables, disk }),
    vid,
    corpId,
    control,
    colleague,
    tables,
    folder: join(tables.member.driveRoot, "Acme"),
    send: (cgi, fields) => drive.ask(cgi, fields),
    beforeAnswer: async () => {},
    async close() {
      await tables.close();
      await standins.close();
      rmSync(profile, { recursive: true });
    },
  };
  return member;
}
