import { callTable, type Calls } from "@/common/contract/calls";
import { createFileOperationMembers } from "@/renderer/platform/api/fileOperations";
import { frame, type CallHost, type Members } from "@/renderer/platform/api/frame";
import { createHalyxMembers } from "@/renderer/platform/api/halyx";
import { createListingMembers } from "@/renderer/platform/api/listing";
import { pass, type AnswerOf } from "@/renderer/platform/api/reach";
import { createServiceMembers } from "@/renderer/platform/api/services";
import { createSpaceMembers } from "@/renderer/platform/api/spaces";

type PassOn<M extends keyof Calls> = (...args: Parameters<Calls[M]>) => Promise<AnswerOf<M> | undefined>;
/** Nothing for a name that two services have: the own members say which one is meant. */
type Only<M extends keyof Calls, All = M> = M extends unknown ? ([All] extends [M] ? PassOn<M> : never) : never;
type PassedOn = { readonly [M in keyof Calls as M extends `${string}.${infer Member}` ? Member : never]: Only<M> };

type ApiRoad = Parameters<typeof createHalyxMembers>[0];
type OwnMembers = ReturnType<typeof createOwnMembers>;
export type Api = OwnMembers & Omit<PassedOn, keyof OwnMembers>;

/** The local service as pages call it: each function of the call table by its own name, and others in a form made for pages. */
export function createApi(road: ApiRoad, host: CallHost): Api {
  const passedOn = [...callTable.keys()].map((method) => [method.split(".")[1], pass(road.invoke, method as keyof Calls)]);
  return frame({ ...Object.fromEntries(passedOn), ...createOwnMembers(road) } as Api & Members, host);
}

const createOwnMembers = (road: ApiRoad) => ({
  ...createListingMembers(road.invoke),
  ...createFileOperationMembers(road.invoke),
  ...createSpaceMembers(road.invoke, road.getGlobal),
  ...createServiceMembers(road.invoke, road.getGlobal),
  ...createHalyxMembers(road),
});
