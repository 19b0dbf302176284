/*
 * Opens the contact picker for a single colleague and turns the choice into the person a task
 * stores. The helpers are fetched once, when `usePickAssignee` is called; the function it returns
 * can then be called repeatedly.
 */
import type { TaskPerson } from "@/common/contract/taskRecords";
import { usePickContacts } from "@/renderer/pages/blackboard/usePickContacts";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";

export type Assignee = TaskPerson & { readonly shortName?: string };

/** Asks for one colleague. Nobody is an answer, too. */
export function usePickAssignee(): () => Promise<Assignee | undefined> {
  const { getPointXY } = usePreloadAdapter();
  const pickContacts = usePickContacts();

  return async function pickAssignee() {
    // The position is asked for on each call.
    const more = { docId: "", showRecentConvs: false, showExternalUsers: false, maxSelectCount: 1, ...getPointXY() };
    const [picked] = await pickContacts({ title: "选择成员", more });
    if (!picked) return undefined;
    const { vid, name, shortName, imageUrl = "" } = picked;
    return { vid, name, image_url: imageUrl, ...(shortName && { shortName }) };
  };
}
