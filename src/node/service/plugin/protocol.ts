/*
 * Describes the messages that pass between the application and the file explorer's plug-in, and
 * turns the state numbers of the stores into the enum names that go over the wire. loadFileService
 * builds the gRPC service from the proto text that is bundled as a string, so no proto file has to
 * be found on disk at run time. Its enums option is what makes names, not numbers, the values on
 * both sides.
 */
import type { GrpcObject, ServiceClientConstructor } from "@grpc/grpc-js";
import text from "@/proto/file_explorer_plugin_service/file_explorer_plugin_service.proto?raw";

export type LiteFileItem = {
  readonly path: string;
  readonly versionState: string;
  readonly transformState: string;
  readonly transformSubState: string;
};

export type AccountInfo = {
  readonly isAccountLogined: boolean;
  readonly rootDirs: readonly string[];
  readonly corpName: string;
  readonly shortcutAction: "ShortcutActionNothing";
  readonly appVersion: string;
};

/**
 * notificationType tells which payload is there: an account or file items, not both.
 */
export type ApplicationNotification =
  | { readonly notificationType: "ApplicationNotificationTypeAccountInfo"; readonly accountInfo: AccountInfo }
  | { readonly notificationType: "ApplicationNotificationTypeFileItem"; readonly fileItems: readonly LiteFileItem[] };

/**
 * A window sends "Register" or "UnRegister" with a path; the type admits any string, since it
 * comes from another process.
 */
export type NotificationRegistration = { readonly actionType: string; readonly registerPath: string };

// By the numbers of the stores.
const versionStates = [
  "VersionState_Undefined",
  "Not_Synced_Download",
  "Not_Synced_Upload",
  "Synced_UpToDate",
  "Synced_OutOfDate",
  "Synced_LocalChanged",
] as const;
/**
 * The position is the number, here and in the next table, so an entry put in between would rename
 * all states after it.
 */
const transformStates = [
  "TransformState_Undefined",
  "TransformState_Idle",
  "TransformState_Downloading",
  "TransformState_Uploading",
] as const;
const transformSubStates = [
  "Undefined",
  "Idle",
  "DownloadPending",
  "Downloading",
  "DownloadPause",
  "DownloadFail",
  "DownloadSuccess",
  "DownloadCancel",
  "UploadPending",
  "UploadSigning",
  "Uploading",
  "UploadPause",
  "UploadFail",
  "UploadSuccess",
  "UploadCancel",
] as const;

type States = { readonly versionState: number; readonly transformState?: number; readonly transformSubState?: number };

/** Spaces and companies have no transfers; of what is not known every state is undefined. */
export function describeStates(path: string, states: States = { versionState: 0 }): LiteFileItem {
  // A number without an entry falls back to the first name. { versionState: 3 } gives
  // Synced_UpToDate with both transfer states undefined, and { versionState: 9 } gives
  // VersionState_Undefined.
  const { versionState, transformState = 0, transformSubState = 0 } = states;
  return {
    path,
    versionState: versionStates[versionState] ?? versionStates[0],
    transformState: transformStates[transformState] ?? transformStates[0],
    transformSubState: transformSubStates[transformSubState] ?? transformSubStates[0],
  };
}

/**
 * Math.random() stays below 1, so the index stays within the list; the empty string is for an
 * empty list.
 */
const pick = (names: readonly string[]): string => names[Math.floor(Math.random() * names.length)] ?? "";

/** For trying a plug-in: any state that it may have to draw. */
export const makeRandomLiteFileItem = (path: string): LiteFileItem => ({
  path,
  versionState: pick([...versionStates.slice(1), "Synced_Conflict"]),
  transformState: pick(transformStates.slice(1)),
  transformSubState: pick(transformSubStates.slice(1)),
});

/** The libraries are loaded with it: no window waits for them. */
export async function loadFileService() {
  const [grpc, { fromJSON }, { default: protobuf }] = await Promise.all([
    import("@grpc/grpc-js"),
    import("@grpc/proto-loader"),
    import("protobufjs"),
  ]);
  grpc.setLogVerbosity(grpc.logVerbosity.NONE); // it writes past our log, and callers hear of failures anyway
  // keepCase is needed twice, as the parser would otherwise have changed the field names to camel
  // case before fromJSON sees them.
  const definition = fromJSON(protobuf.parse(text, { keepCase: true }).root.toJSON(), {
    keepCase: true,
    enums: String,
    longs: String,
    defaults: true,
  });
  const { FileService } = grpc.loadPackageDefinition(definition)["fileExplorerPlugin"] as GrpcObject;
  // grpc is handed back too, so that callers can use it without importing it themselves.
  return { grpc, FileService: FileService as ServiceClientConstructor };
}
