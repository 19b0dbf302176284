/*
 * Splits a batch of changed nodes into members and departments, each kept in the order in which it
 * came. A node of another kind is logged and skipped, so that it does not stop the rest of the
 * batch.
 */
import { Logger } from "@/common/logsink";
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import {
  readMember,
  type DepartmentNode,
  type DepartmentPatch,
  type MemberNode,
  type MemberPatch,
  type Patch,
} from "@/node/model/db_model/contact_domain_model/patch";

/** A node as the server describes it, of whichever kind. */
export type NodePatch = Patch & { readonly department?: DepartmentNode | null; readonly member?: MemberNode | null };

export type NodePatches = { readonly members: readonly MemberPatch[]; readonly departments: readonly DepartmentPatch[] };

const log = new Logger("sortPatches");

/** By kind. References to other companies are none of ours. */
export function sortPatches(patches: readonly NodePatch[]): NodePatches {
  const members: MemberPatch[] = [];
  const departments: DepartmentPatch[] = [];
  for (const patch of patches) {
    const { node_type: kind, member, department } = patch;
    // The patch is copied, not changed. `readNodeData` decodes an absent message as null, which
    // `?? {}` turns into an empty one for `readMember`.
    if (kind === NodeType.E_ARCH_NODE_USER) members.push({ ...patch, member: readMember(member ?? {}) });
    else if (kind === NodeType.E_ARCH_NODE_DEPARTMENT) departments.push({ ...patch, department: department ?? {} });
    else log.error(`a node of kind ${kind} is left out`);
  }
  return { members, departments };
}
