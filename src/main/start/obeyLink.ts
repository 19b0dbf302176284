import type { Dispatcher } from "@/common/dispatcher/Dispatcher";
import { DispatcherType, type Action } from "@/common/dispatcher/DispatcherType";
import { parseSchemeUrl } from "@/common/schemeUrl";

/** Hands a link of the program's own to the faces of this run: by way of the system it could reach another profile's. */
export function obeyLink(dispatcher: Dispatcher<Action>, link: string): void {
  const data = { schemeUrl: parseSchemeUrl(link), schemeUrlString: link };
  dispatcher.dispatch({ action: DispatcherType.MAIN_RUNNINGSCHEMAE, data });
}
