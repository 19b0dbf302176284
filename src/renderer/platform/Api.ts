import type { Calls } from "@/common/contract/calls";
import type { CorpList } from "@/common/contract/corpManager";
import type { SpaceInfo, SpaceListQuery } from "@/common/contract/roomManager";
import type { InvokeClient } from "@/common/invoke";
import { Logger } from "@/renderer/platform/Logger";
import { moniter } from "@/renderer/platform/moniter";

/** Hears the stored answer first, marked local, then the server's. A cancelled call answers nothing. */
export type OnAnswer<Answer> = (answer: Answer | undefined, isLocal?: true) => void;

/** Functions of the local service whose last argument asks for what is stored already. */
type TwoAnswerMethod = {
  [M in keyof Calls]: Parameters<Calls[M]> extends [...unknown[], boolean] ? M : never;
}[keyof Calls];
type Leading<List extends readonly unknown[]> = List extends readonly [...infer First, unknown] ? First : never;

export type Api = ReturnType<typeof createApi>;

const logger = new Logger("renderer/platform/shell/Api");

/** The services that pages call, each failure logged once and passed on. */
export function createApi({ invokeForbidCancelWhenRouteChange }: Pick<InvokeClient, "invokeForbidCancelWhenRouteChange">) {
  async function invokeLocalThenRemote<M extends TwoAnswerMethod>(
    method: M,
    args: Leading<Parameters<Calls[M]>>,
    onAnswer: OnAnswer<Awaited<ReturnType<Calls[M]>>>,
  ): Promise<Awaited<ReturnType<Calls[M]>> | undefined> {
    // Companies and spaces belong to the window: leaving a space must not lose the server's answer.
    const ask = (isLocal: boolean) => invokeForbidCancelWhenRouteChange(method, ...([...args, isLocal] as never));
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
    getCorpList: (onAnswer: OnAnswer<CorpList>) => invokeLocalThenRemote("CorpManager.getCorpList", [], onAnswer),

    getRoomListExceptTrashRoom: (
      { corpid, vid }: Pick<SpaceListQuery, "corpid" | "vid">,
      onAnswer: OnAnswer<readonly SpaceInfo[]>,
    ) => {
      const query = { corpid: corpid || 0, vid, individual_room: true, getDocSpaceFlag: false };
      return invokeLocalThenRemote("RoomManager.getRoomListExceptTrashRoomForAuthResult", [query], onAnswer);
    },

    onRoomListFetched: () => invokeForbidCancelWhenRouteChange("LifeCycler.onRoomListFetched"),
  };
}
