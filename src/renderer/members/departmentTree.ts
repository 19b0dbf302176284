import type { DepartmentMap } from "@/common/contract/partyManager";

type Parents = DepartmentMap["partyIdToParentId"];
type Children = DepartmentMap["parentIdToPartyId"];
export type Route = readonly string[];

/** The id that stands above the company's topmost department. */
const aboveAll = "0";

/** The ids from the top down to the department. It begins further down where the directory has a gap. */
export function routeOf(partyId: string, parents: Parents): Route {
  const route = [partyId];
  for (let parent = parents[partyId]?.partyid; parent && !route.includes(parent); parent = parents[parent]?.partyid) {
    route.unshift(parent);
    if (parent === aboveAll) break;
  }
  return route;
}

/** The departments and all below them, each once, higher ones first. */
export function withDescendants(partyIds: readonly string[], children: Children): readonly string[] {
  const found = new Set(partyIds);
  for (const partyId of found) for (const child of children[partyId] ?? []) found.add(child); // also runs over what it adds
  return [...found];
}

/** Whether a route leads through the department that `part` leads to. Ids are compared one by one: 1 is not in 12. */
export const leadsThrough = (route: Route, part: Route): boolean =>
  part.length > 0 && route.some((_id, start) => part.every((id, step) => route[start + step] === id));
