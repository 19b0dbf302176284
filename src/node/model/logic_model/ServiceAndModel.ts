import * as account from "@/common/wire/account";
import * as directory from "@/common/wire/directory";
import * as documents from "@/common/wire/documents";
import * as fileServices from "@/common/wire/fileServices";
import * as files from "@/common/wire/files";
import * as messages from "@/common/wire/messages";
import * as session from "@/common/wire/session";
import * as spaces from "@/common/wire/spaces";
import * as disk from "@/node/model/logic_model/disk";
import * as diskaddr from "@/node/model/logic_model/diskaddr";
import * as diskcomm from "@/node/model/logic_model/diskcomm";
import * as disklogin from "@/node/model/logic_model/disklogin";
import * as diskmng from "@/node/model/logic_model/diskmng";
import * as diskmsg from "@/node/model/logic_model/diskmsg";
import * as diskpreview from "@/node/model/logic_model/diskpreview";
import * as formcomm from "@/node/model/logic_model/formcomm";
import * as hxcorplogic from "@/node/model/logic_model/hxcorplogic";
import * as whiteboard from "@/node/model/logic_model/whiteboard";

/**
 * Every record, enumeration and endpoint by the server's name, for who looks one up. Services import from the group's
 * module instead: where two groups have a record of the same name, only the later one stands here.
 */
export const ServiceAndModel = {
  ...messages,
  ...session,
  ...account,
  ...spaces,
  ...files,
  ...fileServices,
  ...documents,
  ...directory,
  ...diskmsg,
  ...diskaddr,
  ...hxcorplogic,
  ...diskcomm,
  ...formcomm,
  ...disklogin,
  ...diskmng,
  ...diskpreview,
  ...disk,
  ...whiteboard,
};
