/*
 * Sends a newly built request record to each endpoint in the table `sent` and fails when the test
 * server's journal holds no answer to it, or holds a refusal about the form of the request. One
 * rig and one set of services serve the entire run, so the calls go out strictly one after
 * another. For each entry the test signs in, notes the last request so far, calls the endpoint and
 * then reads the journal from that point on. What comes back to the caller is not looked at.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import * as disk from "@/node/model/logic_model/disk";
import * as diskaddr from "@/node/model/logic_model/diskaddr";
import * as disklogin from "@/node/model/logic_model/disklogin";
import * as diskmng from "@/node/model/logic_model/diskmng";
import * as diskpreview from "@/node/model/logic_model/diskpreview";
import type { Endpoint } from "@/node/model/logic_model/endpoint";
import * as whiteboard from "@/node/model/logic_model/whiteboard";
import { ServiceAndModel } from "@/node/model/logic_model/ServiceAndModel";
import type { RestManager } from "@/node/service/rest/RestManager";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";

/** Each endpoint that is called, with the record that it sends. */
const sent: Record<string, Readonly<Record<string, new () => unknown>>> = {
  disk: {
    home: disk.Vorlix_HomeReq,
    getcorpstatistic: disk.Vorlix_GetCorpStatisticReq,
    usersetting: disk.Vorlix_UserSettingReq,
    getinfo: disk.Vorlix_GetInfoReq,
    getconfig: disk.Vorlix_GetConfigReq,
    spacemgr: disk.Vorlix_SpaceMgrReq,
    newfilemgr: disk.Vorlix_NewFileMgrReq,
    filecreate: disk.Vorlix_FileCreateReq,
    querytaskresult: disk.Vorlix_QueryTaskResultReq,
    download: disk.Vorlix_DownloadReq,
    getfilelocation: disk.Vorlix_GetFileLocationReq,
    reportaddr: disk.Vorlix_ReportAddrReq,
    myfiles: disk.Vorlix_MyFilesReq,
    filehub: disk.Vorlix_FilehubReq,
    fileauth: disk.Vorlix_FileAuthReq,
    share: disk.Vorlix_ShareReq,
    reportadminlog: disk.Vorlix_ReportAdminLogReq,
    reportforward: disk.Vorlix_ReportForwardReq,
    msglist: disk.Vorlix_MsgListReq,
    msgmgr: disk.Vorlix_MsgMgrReq,
    doctplmgr: disk.Vorlix_DocTplMgrReq,
    tplmgr: disk.Vorlix_TplMgrReq,
    logout: disk.Vorlix_LogoutReq,
  },
  diskaddr: {
    party: diskaddr.Vorlix_PartyReq,
    list: diskaddr.Vorlix_ListReq,
    member_mgr: diskaddr.Vorlix_AddrMemberMgrReq,
  },
  diskmng: {
    membermgr: diskmng.Vorlix_MemberMgrReq,
    partymgr: diskmng.Vorlix_PartyMgrReq,
    checkauth: diskmng.Vorlix_CheckAuthReq,
    getsetting: diskmng.Vorlix_GetSettingReq,
    active: diskmng.Vorlix_ActiveReq,
    smscode: diskmng.Vorlix_SmsCodeReq,
    gettoken: diskmng.Vorlix_GetTokenReq,
    contactus: diskmng.Vorlix_ContactUsReq,
    bindmobile: diskmng.Vorlix_BindMobileReq,
    invite: diskmng.Vorlix_InviteReq,
  },
  diskpreview: {
    preview: diskpreview.Vorlix_PreviewReq,
    convert: diskpreview.Vorlix_ConvertReq,
  },
  disklogin: { login: disklogin.Vorlix_LoginReq },
  whiteboard: {
    getwhiteboard: whiteboard.Vorlix_GetWhiteBoardReq,
    setwhiteboard: whiteboard.Vorlix_SetWhiteBoardReq,
    getreadrecord: whiteboard.Vorlix_NotifyWhiteBoardReq,
    pushwhiteboard: whiteboard.Vorlix_PushWhiteBoardReq,
    uploadimg: whiteboard.Vorlix_UploadImgReq,
  },
};

let rig: DriveServerRig;
let runs: ServiceRuns;

beforeAll(async () => {
  // The rig comes first, since the fake shell and the services are both built on it; they are
  // stopped in the opposite order below.
  rig = await DriveServerRig.start("endpoints");
  runs = new ServiceRuns(rig, new FakeShell(rig, rig.world.company.members[0]!));
  await runs.start();
});
afterAll(async () => {
  runs.stop();
  await rig.stop();
});

test("the drive server knows every address, and every field of what is sent there", async () => {
  // The cast lets the names in `sent` serve as keys. A name that `ServiceAndModel` lacks ends the
  // test with a TypeError, because the call itself throws before there is a promise for `catch` to
  // handle.
  const groups = ServiceAndModel as unknown as Readonly<Record<string, Readonly<Record<string, Endpoint<unknown, unknown>>>>>;
  const rest = runs.services.RestManager as RestManager;
  // Misfits are collected, not thrown one by one, so a single run names them all.
  const strange: string[] = [];
  for (const [group, requests] of Object.entries(sent)) {
    for (const [name, Request] of Object.entries(requests)) {
      // Signing in comes again for each entry because the table includes `logout`. It has to
      // happen before the mark below is taken, or its own requests would count as answers to the
      // endpoint.
      await runs.signIn();
      const before = rig.lastRequest();
      await groups[group]![name]!(rest, new Request()).catch(() => {}); // most of them ask for nothing that exists
      const answers = rig.world.journal.find({ peer: "drive", after: before });
      // Only refusals worded like complaints about an address, a field or the encoding count.
      // Others, such as one for a file that doesn't exist, are expected with empty records.
      const refusals = answers
        .map(({ refusal }) => refusal)
        .filter((why) => /field|no such address|encoded|pair| is no /.test(why));
      // Nothing after the colon, as in "disk/home: ", means that the journal had no answer at all.
      if (answers.length === 0 || refusals.length > 0) strange.push(`${group}/${name}: ${refusals.join()}`);
    }
  }
  expect(strange).toEqual([]);
});
