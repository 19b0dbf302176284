/*
 * Gathers the endpoint groups of the neighbouring modules into one object and passes on all their
 * exports, so that callers need a single import for records and calls alike.
 */
import { accountEndpoints } from "@/node/model/logic_model/disk/account";
import { fileEndpoints } from "@/node/model/logic_model/disk/files";
import { notifyEndpoints } from "@/node/model/logic_model/disk/notify";
import { reportEndpoints } from "@/node/model/logic_model/disk/reports";
import { sharingEndpoints } from "@/node/model/logic_model/disk/sharing";
import { spaceEndpoints } from "@/node/model/logic_model/disk/spaces";
import { templateEndpoints } from "@/node/model/logic_model/disk/templates";

export * from "@/node/model/logic_model/disk/account";
export * from "@/node/model/logic_model/disk/files";
export * from "@/node/model/logic_model/disk/notify";
export * from "@/node/model/logic_model/disk/reports";
export * from "@/node/model/logic_model/disk/sharing";
export * from "@/node/model/logic_model/disk/spaces";
export * from "@/node/model/logic_model/disk/templates";

/**
 * Keys share one level: if two groups used the same key, the later spread would silently replace
 * the earlier endpoint.
 */
export const disk = {
  ...accountEndpoints,
  ...spaceEndpoints,
  ...fileEndpoints,
  ...notifyEndpoints,
  ...reportEndpoints,
  ...sharingEndpoints,
  ...templateEndpoints,
};
