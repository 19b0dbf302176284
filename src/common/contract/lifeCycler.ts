/** What shell and pages tell the local service of the way the member has got. */
export type LifeCyclerCalls = {
  "LifeCycler.onEnterMainWindow": () => Promise<void>;
  "LifeCycler.onRoomListFetched": () => void;
};

export const lifeCyclerCallable: Readonly<Record<keyof LifeCyclerCalls, true>> = {
  "LifeCycler.onEnterMainWindow": true,
  "LifeCycler.onRoomListFetched": true,
};
