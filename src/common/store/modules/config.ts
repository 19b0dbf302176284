import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** How the company has set up the drive; names as the server has them. */
export type ServiceSettings = {
  readonly isSupportPreviewFromCGI?: boolean;
  readonly isSupportPreviewAuth?: boolean;
  readonly supportPreviewTypeList?: ReadonlyArray<{
    /** An index of `previewKinds`. */
    readonly type: number;
    readonly suffix: readonly string[];
    readonly open_double_click?: boolean | number;
  }>;
  /** Files of these kinds, or with these names, are not opened but shown in their folder. */
  readonly suffixNameList?: readonly string[];
  readonly canUseWhiteBoard?: boolean;
  readonly importDocButtonVisible?: boolean;
  readonly contact_service?: unknown;
  readonly contact_service_menu?: number;
  readonly first_time_create_room?: unknown;
};

type ConfigState = {
  enableDebugModel: boolean;
  autoLogin: boolean;
  newUploadMode: boolean;
  importDocButtonVisible: boolean;
  adpaterUrlButtonVisible: boolean;
  fileState: boolean;
  openDocker: boolean;
  openRiver: boolean;
  serviceConfig: ServiceSettings;
  isSupportContactByHalyx: boolean;
  hasFinishFetchRoomListFlag: boolean;
  hasExistQuitLookFlag: boolean;
  forceUpdateMode: boolean;
  openDocWithExternal: boolean;
  testValue: unknown;
};

const defaults = (): ConfigState => ({
  enableDebugModel: false,
  autoLogin: true,
  newUploadMode: false,
  importDocButtonVisible: false,
  adpaterUrlButtonVisible: false,
  fileState: false,
  openDocker: false,
  openRiver: false,
  serviceConfig: {},
  isSupportContactByHalyx: true,
  hasFinishFetchRoomListFlag: false,
  hasExistQuitLookFlag: false,
  forceUpdateMode: false,
  openDocWithExternal: false,
  testValue: undefined,
});
const { field } = fieldMutations(defaults);

/** In the order of the server's numbers. */
const previewKinds = ["other", "word", "ppt", "excel", "pdf", "txt", "image", "audio", "video"] as const;
type SuffixMap = Readonly<Record<(typeof previewKinds)[number], readonly string[]>>;

const words = (text: string): readonly string[] => text.split(" ");
const usualSuffixes: SuffixMap = {
  other: [],
  word: words("doc docx wps wpt docm dot dotm rtf"),
  ppt: words("ppt pptx pptm dps dpt"),
  excel: words("xls xlsx xlsm et ett csv"),
  pdf: ["pdf"],
  txt: words("txt xml json js asp aspx cs css cxx h hpp cpp c java jsp log php vbs py plist ini md"),
  image: words("jpg jpeg png bmp gif tiff ico tif"),
  audio: words("ac3 aif amr au kar m3u mid midi mp2 mp3 mpeg ra ram rmi snd wav"),
  video: words("3gp avi flv m4u mov movie mp4 mpeg mpg mxu qt wmv"),
};

/** What the program is set to, and how the company has set up the drive. */
export const config = defineModule({
  state: defaults,
  getters: {
    isSupportPreviewFromCGI: ({ serviceConfig }) => serviceConfig.isSupportPreviewFromCGI ?? false,
    isSupportPreviewAuth: ({ serviceConfig }) => serviceConfig.isSupportPreviewAuth ?? false,
    supportPreviewTypeList: ({ serviceConfig }) => serviceConfig.supportPreviewTypeList ?? [],
    supportPreviewTypeMap: ({ serviceConfig }): SuffixMap => {
      const ofCompany = serviceConfig.supportPreviewTypeList ?? [];
      const known = ofCompany.flatMap(({ type, suffix }) => (previewKinds[type] ? [[previewKinds[type], suffix]] : []));
      return { ...usualSuffixes, ...Object.fromEntries(known) };
    },
    supportDbclickPreviewTypeSuffix: ({ serviceConfig }): readonly string[] =>
      (serviceConfig.supportPreviewTypeList ?? []).flatMap(({ suffix, open_double_click }) => (open_double_click ? suffix : [])),
  },
  mutations: {
    updateTestValue: field("testValue"),
    modifyEnableModel: field("enableDebugModel"),
    updateAutoLogin: field("autoLogin"),
    updateNewUploadMode: field("newUploadMode"),
    updateImportDocButtonVisible: field("importDocButtonVisible"),
    adpaterUrlButtonVisible: field("adpaterUrlButtonVisible"),
    updateFileState: field("fileState"),
    updateForceUpdateState: field("forceUpdateMode"),
    updateOpenDocker: field("openDocker"),
    updateopenRiver: field("openRiver"),
    updateGlobalConfig: field("serviceConfig"),
    updateIsSupportContactByHalyx: field("isSupportContactByHalyx"),
    updateHasFinishFetchRoomListFlag: field("hasFinishFetchRoomListFlag"),
    updateHasExistQuitLookFlag: field("hasExistQuitLookFlag"),
    updateOpenDocWithExternal: field("openDocWithExternal"),
    /** What the program is set to stays. */
    account_clear(state) {
      const { serviceConfig, isSupportContactByHalyx, hasFinishFetchRoomListFlag } = defaults();
      Object.assign(state, { serviceConfig, isSupportContactByHalyx, hasFinishFetchRoomListFlag });
    },
  },
  actions: [
    "modifyEnableModel",
    "updateAutoLogin",
    "updateNewUploadMode",
    "updateImportDocButtonVisible",
    "updateFileState",
    "updateForceUpdateState",
    "updateOpenDocker",
    "updateopenRiver",
    "updateGlobalConfig",
    "updateIsSupportContactByHalyx",
    "updateHasFinishFetchRoomListFlag",
    "updateHasExistQuitLookFlag",
    "updateOpenDocWithExternal",
  ],
});
