import { callTable, type Calls, type Invoke } from "@/common/contract/calls";
import type { CorpList } from "@/common/contract/corpManager";
import type { SpaceInfo, SpaceListQuery } from "@/common/contract/roomManager";
import { Logger } from "@/renderer/platform/Logger";
import { moniter } from "@/renderer/platform/moniter";

/** Hears the stored answer first, marked local, then the server's. A cancelled call answers nothing. */
export type OnAnswer<Answer> = (answer: Answer | undefined, isLocal?: true) => void;

/** Functions of the local service whose last argument asks for what is stored already. */
type TwoAnswerMethod = {
  [M in keyof Calls]: Parameters<Calls[M]> extends [...unknown[], boolean] ? M : never;
}[keyof Calls];
type Leading<List extends readonly unknown[]> = List extends readonly [...infer First, unknown] ? First : never;

type PassOn<M extends keyof Calls> = (...args: Parameters<Calls[M]>) => Promise<Awaited<ReturnType<Calls[M]>> | undefined>;
/** Nothing for a name that two services have: `createOwnMembers` says which one is meant. */
type Only<M extends keyof Calls, All = M> = M extends unknown ? ([All] extends [M] ? PassOn<M> : never) : never;
type PassedOn = { readonly [M in keyof Calls as M extends `${string}.${infer Member}` ? Member : never]: Only<M> };

type OwnMembers = ReturnType<typeof createOwnMembers>;
export type Api = OwnMembers & Omit<PassedOn, keyof OwnMembers>;

const logger = new Logger("renderer/platform/shell/Api");

/** The local service as pages call it: each function of the call table by its own name, and others in a form made for pages. */
export function createApi(invoke: Invoke): Api {
  const passedOn = [...callTable.keys()].map((method) => [method.split(".")[1], passTo(invoke, method as keyof Calls)]);
  return { ...Object.fromEntries(passedOn), ...createOwnMembers(invoke) } as Api;
}

const passTo =
  <M extends keyof Calls>(invoke: Invoke, method: M): PassOn<M> =>
  (...args) =>
    invoke(method, ...args);

function createOwnMembers(invoke: Invoke) {
  async function invokeLocalThenRemote<M extends TwoAnswerMethod>(
    method: M,
    args: Leading<Parameters<Calls[M]>>,
    onAnswer: OnAnswer<Awaited<ReturnType<Calls[M]>>>,
  ): Promise<Awaited<ReturnType<Calls[M]>> | undefined> {
    const ask = (isLocal: boolean) => invoke(method, ...([...args, isLocal] as never));
    const timer = moniter.assertTime(`invoke ${method}`, "split");
    try {
      const stored = await ask(true);
      timer.time("stored");
      onAnswer(stored, true);
      const answer = await ask(false);
      timer.time("from the server");
      onAnswer(answer);
      return answer;
    } catch (error) {
      logger.error("--- error ---:", method, error);
      throw error;
    }
  }

  return {
    getHalyxSetting: passTo(invoke, "ActiveHalyxManager.getSetting"),
    getAdminLoginToken: passTo(invoke, "AdminManger.getToken"),
    getAdminContactUsRoom: passTo(invoke, "AdminManger.contactUs"),
    getProxy: passTo(invoke, "ProxySettingManager.get"),
    updateRoomInfoByRoomId: passTo(invoke, "RoomManager.updateRoomInfoByRoomIdForAuthResult"),

    getCorpList: (onAnswer: OnAnswer<CorpList>) => invokeLocalThenRemote("CorpManager.getCorpList", [], onAnswer),

    getRoomListExceptTrashRoom: (
      { corpid, vid }: Pick<SpaceListQuery, "corpid" | "vid">,
      onAnswer: OnAnswer<readonly SpaceInfo[]>,
    ) => {
      const query = { corpid: corpid || 0, vid, individual_room: true, getDocSpaceFlag: false };
      return invokeLocalThenRemote("RoomManager.getRoomListExceptTrashRoomForAuthResult", [query], onAnswer);
    },
  };
}
