/*
 * Turns each search into a list of conditions and hands them to the signed-in account's tables,
 * which run the query and return a page with its total. Searches over files combine what is
 * wanted, the company, the place and, if asked, a filter for second entries of online documents.
 * Searches over used files take just the first two, so they do not look up a space, a folder or
 * the recycle bin. The ids of the document spaces are the one thing remembered between calls.
 */
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import {
  escapePattern,
  hasInName,
  isBelow,
  isCreatedBy,
  isInSpace,
  isNoSecondEntry,
  isOfCompany,
  isOutsideSpace,
  isPreviewable,
  type Condition,
  type Found,
} from "@/node/model/db_model/user_domain_model/FileSearches";
import type { SignIn } from "@/node/service/login/SignIn";

type Service = ServiceOf<"SearchFileListFetcher">;
/**
 * Takes the argument type from the service contract, so a change there shows up here as a type
 * error.
 */
type Query<Name extends keyof Service> = Parameters<Service[Name]>[0];
type Place = Pick<Query<"searchFilesByFilename">, "roomId" | "folderId">;

/** Files that were used within this time come first. */
const recentSeconds = 30 * 24 * 60 * 60;

/** Finds files of the company that is signed in, without asking the server. */
export class SearchFileListFetcher implements Service {
  private readonly log = new Logger("node/service/SearchFileListFetcher");
  /**
   * Stays empty until two ids are known; leaveOutSecondEntries fills it and then keeps it for the
   * life of this object.
   */
  private documentSpaces: readonly string[] = [];

  constructor(private readonly signIn: Pick<SignIn, "tables" | "corpId">) {}

  /**
   * Second entries are left out unless the caller passes false; a document that lies in a space
   * and in a document space is then listed once.
   */
  async searchFilesByFilename({ text, filterLettrioSpace = true, ...query }: Query<"searchFilesByFilename">): Promise<Found> {
    this.log.info(`searchFilesByFilename text = ${text}`);
    const found = await this.search(hasInName(text), { ...query, filterLettrioSpace });
    // The escaped text is for the log; the condition was built from the text as typed.
    this.log.info(`searchFilesByFilename with filename[${escapePattern(text)}] totalCount[${found.totalCount}]`);
    return found;
  }

  async searchFilesByCreateVid({ vid, ...query }: Query<"searchFilesByCreateVid">): Promise<Found> {
    // No default for filterLettrioSpace is set on this path, so second entries stay in the result
    // unless the query carries the flag.
    const found = await this.search(isCreatedBy(vid), query);
    this.log.info(`searchFilesByCreateVid with vid[${vid}] totalCount[${found.totalCount}]`);
    return found;
  }

  searchForRecentFileItemByText({ text, ...query }: Query<"searchForRecentFileItemByText">): Promise<Found> {
    this.log.info("searchForRecentFileItemByText", text);
    return this.signIn.tables.searches.findUsedFiles(this.narrow(hasInName(text), query), query);
  }

  searchForRecentFileItemByCreatorVid({ vid, ...query }: Query<"searchForRecentFileItemByCreatorVid">): Promise<Found> {
    this.log.info("searchForRecentFileItemByCreatorVid", vid);
    return this.signIn.tables.searches.findUsedFiles(this.narrow(isCreatedBy(vid), query), query);
  }

  private async search(wanted: Condition, query: Omit<Query<"searchFilesByFilename">, "text">): Promise<Found> {
    const conditions = [...this.narrow(wanted, query), ...(await this.locate(query))];
    if (query.filterLettrioSpace) conditions.push(...(await this.leaveOutSecondEntries()));
    // The limit is in seconds, worked out anew for each call. A file used 2 days ago lies after it
    // and comes first; one used 40 days ago is sorted with the rest.
    return this.signIn.tables.searches.findFiles(conditions, Date.now() / 1000 - recentSeconds, query);
  }

  private narrow(wanted: Condition, { isFromPreview = false }): Condition[] {
    // The company condition is always added, since the tables can hold rows of other companies
    // too.
    return [wanted, isOfCompany(this.signIn.corpId), ...(isFromPreview ? [isPreviewable] : [])];
  }

  /** The whole company without its recycle bin, a space, or all below a folder. */
  private async locate({ roomId = "", folderId = "" }: Place): Promise<Condition[]> {
    const { tables, corpId } = this.signIn;
    if (roomId === "") {
      const bin = await tables.rooms.getTrashRoom(corpId);
      // Failing is deliberate: without the bin's id, thrown-away files would turn up among the
      // results.
      if (!bin) throw new Error(`the recycle bin of company ${corpId} is not known yet`);
      return [isOutsideSpace(bin.space_id)];
    }
    // A folder id equal to the space's id stands for the top of the space, so no folder row is
    // looked up for it.
    if (folderId === "" || folderId === roomId) return [isInSpace(roomId)];
    const folder = await tables.files.getFileItemByRemoteFileId(folderId);
    // An unknown folder gives a condition that no row meets. The answer is then empty instead of
    // widening to the whole space.
    return [folder ? isBelow(folder) : ["false"]];
  }

  /** The first two spaces hold every online document. They come with the first list of spaces. */
  private async leaveOutSecondEntries(): Promise<Condition[]> {
    // Fewer than two ids are not treated as final: the table is asked again at the next call, so
    // spaces that arrive later are picked up.
    if (this.documentSpaces.length < 2) this.documentSpaces = await this.signIn.tables.rooms.getLettrioSpaceId();
    // Until both spaces are known, nothing is filtered and a document may be listed twice.
    return this.documentSpaces.length < 2 ? [] : [isNoSecondEntry(this.documentSpaces.slice(0, 2))];
  }
}
