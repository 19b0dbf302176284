import { VersionState } from "@/common/constants/fileItem";

/** What the server's company list says. */
class CorpItemRemoteFields {
  name = "";
  corpid = "";
  /** The account's member id in that company. */
  vid = "";
  logo = "";
  acct_type = 0;
  is_personal_corp = false;
}

/** What else is known of the company: its statistics, and how the member left its windows. */
export class CorpItemLocalFields extends CorpItemRemoteFields {
  id?: number = undefined;
  archChangeClientVersion = "";
  versionState: number = VersionState.Not_Synced_Download;
  isAppOpen = false;
  enableCreateRoom = false;
  hasAppPermit = false;
  selfCapacity = "";
  selfMaxCapacity = "";
  corpCapacity = "";
  corpMaxCapacity = "";
  /** Milliseconds. */
  loginTime = 0;
  statIno = "";
  focusRoomId = "";
  recentTabViewType = "";
  docDefaultPath = "";
  filehubPath = "";
  /** Seconds. */
  filehubExpireTime = 1_296_000;
  extendSpaceListStatus = true;
  /** Its folder in the drive folder. */
  encodedCorpName = "";
  /** Of the drive folder that the rows tell of. */
  driveMark = "";
  /** How often what lies there has changed. An older copy of the drive folder has a smaller one. */
  driveCount = 0;
  /** Where the volume of that folder is mounted. */
  driveVolume = "";
  acctType = 0;
  isVip = false;
  restCapacityAll = "";
  restCapacityFree = "";
  restCapacityVip = "";
  userTotalCapacity = "";
  vipExpired = false;
  userCapacityUnlimited = false;
  spaceSyncKey = "";
}

/** One company in which the account is a member. */
export class CorpItem extends CorpItemLocalFields {
  get corpId(): string {
    return this.corpid;
  }

  set corpId(id: string) {
    this.corpid = id;
  }

  /** Below the drive folder. Empty while its folder name is not known. */
  get drivePath(): string {
    return this.encodedCorpName;
  }
}
