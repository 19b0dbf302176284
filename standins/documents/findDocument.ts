import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { isList, Refusal, type Company, type Member } from "../company/company";
import { isStronger } from "../company/rights";
import type { Entry } from "../company/space";

/** The place through which the member may do most with the document, and what they may do with it in all. */
export function findDocument(company: Company, member: Member, docId: string): { readonly entry: Entry; readonly right: number } {
  const holders = company.holdersOf(docId);
  // Who has only opened it may take it off their list at any time.
  const isLasting = ({ space, facts }: Entry): boolean => !isList(space) || facts.creator === space.creator;
  const [first, ...others] = [...holders.filter(isLasting), ...holders];
  if (!first) throw new Refusal(DriveResult.documentDeleted, `the document ${docId} has been deleted`);
  const right = company.rightOnDocument(docId, member);
  if (right === AuthType.kNoAuth) throw new Refusal(DriveResult.notAllowed, "neither a place nor the link lets the member in");
  const rightIn = (entry: Entry): number => company.rightIn(entry, member);
  return { entry: others.reduce((best, entry) => (isStronger(rightIn(entry), rightIn(best)) ? entry : best), first), right };
}
