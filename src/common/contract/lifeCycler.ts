import { Call, lasting } from "@/common/contract/call";

/** What shell and pages tell the local service of the way the member has got. */
export const LifeCycler = {
  onEnterMainWindow: new Call<() => Promise<void>>(),
  onRoomListFetched: new Call<() => void>(lasting),
};
