import type { BoardStore } from "@/renderer/pages/blackboard/boardStore";
import type { Platform } from "@/renderer/platform/platform";

const frameMs = 16;

/** Asks for the members that one frame brings in a single request. Who could not be told is asked for again the next time. */
export function createPeople(store: BoardStore, Api: Pick<Platform["Api"], "getMemberInfoList">) {
  let wanted = new Set<string>();
  let asking: Promise<void> | undefined;

  async function ask(): Promise<void> {
    await new Promise((resolve) => setTimeout(resolve, frameMs)); // a hidden window draws no frames
    const list = [...wanted];
    wanted = new Set();
    asking = undefined;
    const people = await Api.getMemberInfoList({ type: 1, list });
    store.commit(
      "addUserinfos",
      Object.fromEntries(people.flatMap((person) => (person.userId ? [[person.userId, person]] : []))),
    );
  }

  async function want(vids: readonly string[]): Promise<void> {
    if (vids.length === 0) return;
    for (const vid of vids) wanted.add(vid);
    await (asking ??= ask());
  }

  return {
    /** Their records are in the store's `userinfoMap` afterwards, as far as they could be had. */
    getMemberInfoList: (vids: readonly string[]): Promise<void> =>
      want(vids.filter((vid) => vid && vid !== "0" && !store.state.blackboard.userinfoMap[vid])),
    /** Colleagues may have other names or pictures by now. */
    askAgainForPeople: (): Promise<void> => want(Object.keys(store.state.blackboard.userinfoMap)),
  };
}
