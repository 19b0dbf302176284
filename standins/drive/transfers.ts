/*
 * Tells clients where to get the bytes of a file. `disk/download` answers with an address and
 * cookie for the storage, or with the result of a virus check. The other two addresses share a map
 * of devices, kept in memory: `disk/reportaddr` fills it and `disk/getfilelocation` searches it,
 * so a device is found only after it has reported.
 */
import {
  Vldiskfilecomm_EntryType as EntryType,
  Vorlix_DownloadFunc as DownloadFunc,
  Vorlix_GetFileLocationFunc as LocationFunc,
  Vorlix_ReportAddrFunc as AddressFunc,
} from "@/common/wire/files";
import { storageOrigin } from "@/common/packageFacts";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes } from "@/common/wire/spaces";
import { Refusal } from "../company/company";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood, type Fields } from "./form";

/**
 * `file_id` is a list for every function, but a download takes only its first entry.
 */
const downloadFields = {
  vid: "id",
  corpid: "id",
  fileid: "text",
  id: "text",
  return_type: "number",
  func: "number",
  file_id: "list", // a virus check gives all the files here too
  store_id: "text",
  no_add_record: "flag",
  base: {},
  file_ids: "list",
} as const;

const address = { ip: "text", port: "number", mac: "text" } as const;
const locationFields = { corp_id: "id", vid: "id", file_id: "text", func: "number" } as const;
const addressFields = { vid: "id", corp_id: "id", net_addr: address, func: "number", file_id: "text", file_ids: "list" } as const;

/** Pictures, sound and films: of them alone, who may only look gets the bytes. */
const shownByPages = /\.(jpe?g|png|gif|bmp|webp|svg|tiff?|mp4|m4v|mov|3gp|mkv|webm|avi|flv|wmv|mpe?g|mp3|wav|aac|m4a|flac|ogg)$/i;

/** Where the bytes of files are: in the server's storage, and on colleagues' devices. */
export function transferEndpoints(world: World): Endpoints {
  const { company } = world;
  /** By IP and hardware address. */
  const devices = new Map<string, { readonly address: Fields<typeof address>; readonly fileIds: Set<string> }>();

  return {
    "disk/download": memberEndpoint(
      downloadFields,
      ({ func, file_id: [id = ""], store_id: storeId, no_add_record: isOnlyLook, file_ids: ids }, member) =>
        byFunc(func, {
          [DownloadFunc.kNewDownload]: () => {
            const entry = company.entry(id);
            // A file that is missing and one that the member does not see get the same answer,
            // before any right is asked for.
            if (!entry || !company.sees(member, entry)) throw new Refusal(DriveResult.nothingToTransfer, `no file ${id}`);
            // Looking needs both the flag and a fitting ending: "a.png" then asks for the preview
            // right, while "a.docx" asks for the download right even with the flag.
            const isForLooking = isOnlyLook && shownByPages.test(entry.facts.name);
            company.entryFor(member, id, isForLooking ? codes.kOperation_SpaceFilePreview : codes.kOperation_SpaceFileDownload);
            // A store id picks that version of the file; without one it is the current version.
            const version = storeId ? entry.findVersion(storeId) : entry.version;
            if (entry.facts.kind !== EntryType.kEntryFile || !version)
              throw new Refusal(DriveResult.nothingToTransfer, "the file has no such content");
            const url = `${storageOrigin}/storage/${version.storeId}?fname=${encodeURIComponent(entry.facts.name)}`;
            // Address and cookie are made from the same version, so they belong to the same
            // content.
            return { item: { url, ...world.storage.downloadCookie(company.contentOf(version)) } };
          },
          // The highest flag of all the files decides: 0, 2 and 1 give 2. No files give 0.
          [DownloadFunc.kFileCheckVirus]: () => ({
            flag: Math.max(0, ...ids.map((checked) => company.entryFor(member, checked).virusFlag)),
          }),
        }),
    ),

    "disk/getfilelocation": memberEndpoint(locationFields, ({ func, file_id: id = "" }, member) => {
      // Stands before the choice of function, so the list of devices and the token both need the
      // download right.
      company.entryFor(member, id, codes.kOperation_SpaceFileDownload);
      return byFunc(func, {
        [LocationFunc.kGetIpList]: () => {
          const holding = [...devices.values()].filter(({ fileIds }) => fileIds.has(id));
          return { net_addr_list: holding.map((device) => device.address) };
        },
        [LocationFunc.kGetFileToken]: () => ({ token: company.codeOf(`peers, ${id}`) }),
      });
    }),

    "disk/reportaddr": memberEndpoint(addressFields, ({ func, net_addr: reported, file_id: id = "", file_ids: ids }) => {
      if (!reported?.ip) throw new Refusal(notUnderstood, "a device without an address");
      // The port is not part of the key: a device that comes back on another port replaces its
      // address and keeps its files.
      const key = `${reported.ip} ${reported.mac}`;
      // Carries the set of files over from the earlier record, so that only the address is
      // renewed.
      const device = { address: reported, fileIds: devices.get(key)?.fileIds ?? new Set<string>() };
      devices.set(key, device);
      // A download adds the single `file_id`, a removal takes away all of `file_ids`. With another
      // function the report just renews the address.
      if (func === AddressFunc.kReportDownloadFile) device.fileIds.add(id);
      if (func === AddressFunc.kReportRemoveFile) for (const removed of ids) device.fileIds.delete(removed);
      return {};
    }),
  };
}
