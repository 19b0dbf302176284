import { callTable, type Calls } from "@/common/contract/calls";
import type { CorpList } from "@/common/contract/corpManager";
import type { SpaceInfo, SpaceListQuery } from "@/common/contract/roomManager";
import type { InvokeClient } from "@/common/invoke";
import { createFileOperationMembers } from "@/renderer/platform/api/fileOperations";
import { frame, type CallHost, type Members } from "@/renderer/platform/api/frame";
import { createListingMembers } from "@/renderer/platform/api/listing";
import { invokeLocalThenRemote, pass, type AnswerOf, type OnAnswer } from "@/renderer/platform/api/reach";

type PassOn<M extends keyof Calls> = (...args: Parameters<Calls[M]>) => Promise<AnswerOf<M> | undefined>;
/** Nothing for a name that two services have: the own members say which one is meant. */
type Only<M extends keyof Calls, All = M> = M extends unknown ? ([All] extends [M] ? PassOn<M> : never) : never;
type PassedOn = { readonly [M in keyof Calls as M extends `${string}.${infer Member}` ? Member : never]: Only<M> };

type OwnMembers = ReturnType<typeof createOwnMembers>;
export type Api = OwnMembers & Omit<PassedOn, keyof OwnMembers>;

/** The local service as pages call it: each function of the call table by its own name, and others in a form made for pages. */
export function createApi(invoke: InvokeClient, host: CallHost): Api {
  const passedOn = [...callTable.keys()].map((method) => [method.split(".")[1], pass(invoke, method as keyof Calls)]);
  return frame({ ...Object.fromEntries(passedOn), ...createOwnMembers(invoke) } as Api & Members, host);
}

const createOwnMembers = (invoke: InvokeClient) => ({
  ...createListingMembers(invoke),
  ...createFileOperationMembers(invoke),

  getHalyxSetting: pass(invoke, "ActiveHalyxManager.getSetting"),
  getAdminLoginToken: pass(invoke, "AdminManger.getToken"),
  getAdminContactUsRoom: pass(invoke, "AdminManger.contactUs"),
  getProxy: pass(invoke, "ProxySettingManager.get"),
  updateRoomInfoByRoomId: pass(invoke, "RoomManager.updateRoomInfoByRoomIdForAuthResult"),

  getCorpList: (onAnswer: OnAnswer<CorpList>) =>
    invokeLocalThenRemote("CorpManager.getCorpList", (isLocal) => invoke("CorpManager.getCorpList", isLocal), onAnswer),

  getRoomListExceptTrashRoom: (
    { corpid, vid }: Pick<SpaceListQuery, "corpid" | "vid">,
    onAnswer: OnAnswer<readonly SpaceInfo[]>,
  ) => {
    const method = "RoomManager.getRoomListExceptTrashRoomForAuthResult";
    const query = { corpid: corpid || 0, vid, individual_room: true, getDocSpaceFlag: false };
    return invokeLocalThenRemote(method, (isLocal) => invoke(method, query, isLocal), onAnswer);
  },
});
