/**
 * Steers the stand-ins of a profile, from a test or by hand. `standins.json` in the profile names the address and the
 * secret; each function below is an address, its arguments are the JSON list that is posted, its result comes back as JSON:
 *
 *     curl -H "authorization: Bearer SECRET" ADDRESS/spacesOf -d '["VID"]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/requests -d '[{"peer": "drive", "name": "disk/home"}]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/misbehave \
 *       -d '[{"peer": "drive", "name": "disk/newfilemgr", "func": 6, "nth": 2, "misdeed": {"kind": "ret", "ret": -9010}}]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/putFile -d '["VID", "SPACE", "a.txt", {"path": "/etc/hosts"}]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/offerUpdate -d '[{"kind": "full", "version": "99.0"}, {"path": "/etc/hosts"}]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/writePost -d '["VID", "BOARD", "你好"]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/addPopUp -d '["tour"]'
 *     curl -H "authorization: Bearer SECRET" ADDRESS/sendFromHalyx -d '["halyx_openmain", {"data": {"target": "nimbra"}}]'
 */
import { boardControlNames, type BoardControl } from "./boards/control";
import type { CompanySettings, PopUp } from "./company/company";
import type { samplePopUps } from "./company/samplePopUps";
import type { ImportedFile } from "./documents/DocumentImports";
import type { FormAnswer } from "./documents/DocumentTexts";
import type { PreviewHabit } from "./drive/previews";
import type { Fault } from "./faults";
import type { HalyxSettings } from "./halyx/settings";
import type { Phone } from "./qrCode/phone";
import type { RequestFilter, SeenRequest } from "./journal";
import type { StandinsFile } from "./profile";
import type { Digests } from "./storage/checker";
import type { Offer } from "./updates/UpdateServer";
import type { Cipher } from "./storage/content";

/** The bytes themselves, or those of a local file. */
export type FileContent = Uint8Array | { readonly path: string };

export interface Control extends BoardControl {
  /** What the stand-ins have been asked, the oldest first. */
  requests(filter?: RequestFilter): Promise<SeenRequest[]>;
  misbehave(fault: Fault): Promise<void>;
  /** Lifts every fault. */
  behave(): Promise<void>;
  /** Lets the member's sessions run out, or everybody's. */
  endSessions(vid?: string): Promise<void>;
  /** Those that people try the program as come first. */
  members(): Promise<Array<{ vid: string; name: string }>>;
  /** Where the account works, the sample's own company first, with its member id there: as that one Halyx is signed in to it. */
  companiesOf(vid: string): Promise<Array<{ id: string; name: string; vid: string }>>;
  /** People of another company in the same circle, who can be let in to read. */
  guests(): Promise<Array<{ vid: string; name: string; companyName: string; departmentId: string }>>;
  /** The company itself comes first, below "0". */
  departments(): Promise<Array<{ id: string; parentId: string; name: string }>>;
  addDepartment(name: string, parentId: string): Promise<string>;
  changeDepartment(id: string, change: { readonly name?: string; readonly parentId?: string }): Promise<void>;
  /** What is in it moves up. */
  removeDepartment(id: string): Promise<void>;
  /** Answers the member id. `departmentIds`: the main one first. */
  addMember(name: string, departmentIds: readonly string[]): Promise<string>;
  changeMember(
    vid: string,
    change: {
      readonly name?: string;
      readonly departmentIds?: readonly string[];
      /** "": the account has none yet. */
      readonly mobile?: string;
      readonly isInvited?: boolean;
    },
  ): Promise<void>;
  removeMember(vid: string): Promise<void>;
  /** So many more departments below the company, with so many more members each. */
  growDirectory(departmentCount: number, membersEach: number): Promise<void>;
  /** In the order of the space list, `right` as the server numbers it. */
  spacesOf(vid: string): Promise<Array<{ id: string; name: string; type: number; right: number }>>;
  /** A new space for the whole company, created by that member; answers its id. */
  addSpace(by: string, name: string): Promise<string>;
  renameSpace(by: string, spaceId: string, name: string): Promise<void>;
  removeSpace(by: string, spaceId: string): Promise<void>;
  /** Makes a colleague a member of the space, or changes their right. */
  shareSpace(by: string, spaceId: string, vid: string, right: number): Promise<void>;
  /** What that member sees in a space; `parentId` is the space's at its top. */
  filesOf(vid: string, spaceId: string): Promise<Array<{ id: string; parentId: string; name: string; kind: number }>>;
  /** `kind` as the server numbers entries; a plain file when absent. At the top of the space without `folderId`. */
  addFile(
    by: string,
    spaceId: string,
    name: string,
    more?: { readonly folderId?: string; readonly kind?: number; readonly sizeBytes?: number },
  ): Promise<string>;
  /** A file with these bytes, enciphered with a key of its own as a colleague's client does it; answers its id. */
  putFile(
    by: string,
    spaceId: string,
    name: string,
    content: FileContent,
    more?: { readonly folderId?: string; readonly cipher?: Cipher },
  ): Promise<string>;
  /** A colleague's new version of the file. */
  putVersion(by: string, fileId: string, content: FileContent, cipher?: Cipher): Promise<void>;
  /** What the server holds for the file now: size and digests of the plain bytes, read where they are stored. */
  contentOf(fileId: string): Promise<{ readonly storeId: string; readonly sizeBytes: number } & Digests>;
  renameFile(by: string, fileId: string, name: string): Promise<void>;
  /** As no honest server would: any text at all, taken or not. */
  setRawName(fileId: string, name: string): Promise<void>;
  /** Answers its id, a new one in another space. */
  moveFile(by: string, fileId: string, spaceId: string, folderId?: string): Promise<string>;
  removeFile(by: string, fileId: string): Promise<void>;
  shareFile(by: string, fileId: string, vid: string, right: number): Promise<void>;
  /** Of those who see what is above the entry only these still see it, each with that right; with `null` all do again. Managers always do. */
  limitFile(by: string, fileId: string, rights: Readonly<Record<string, number>> | null): Promise<void>;
  /** What an online document holds: the rows of a sheet are lines, its cells stand between tabs. */
  documentText(docId: string): Promise<string>;
  /** A colleague's change to it: what others have not saved yet stays. */
  editDocument(by: string, docId: string, text: string): Promise<void>;
  formAnswers(formId: string): Promise<FormAnswer[]>;
  /** Whoever opens it gets a page that tries to reach what is none of its business. */
  makeHostile(docId: string): Promise<void>;
  /** The local file that the document was made of. */
  importedFile(docId: string): Promise<ImportedFile | undefined>;
  /** Makes a template of the member's own out of a document; answers its id. */
  addTemplate(by: string, docId: string, name: string): Promise<string>;
  /** Asks for access to a file; answers the task that somebody with the right to decides. */
  askForFile(by: string, fileId: string): Promise<string>;
  /** Puts a message into the member's notification centre, whatever it holds; answers its id. Its fields are those of `NotifyMessage`. */
  addMessage(vid: string, message: object): Promise<string>;
  /** Publishes an announcement: a text, or the JSON text of a record as clients write it. */
  announce(by: string, spaceId: string, content: string): Promise<void>;
  /** What a virus check of the file answers from now on. */
  setVirusFlag(fileId: string, flag: number): Promise<void>;
  /** How the server makes a page of the file from now on, or why it doesn't. */
  changePreview(fileId: string, habit: PreviewHabit): Promise<void>;
  /** So many more files and folders in the space: a tenth of them in one folder, the rest in a tree. */
  growFiles(spaceId: string, count: number): Promise<void>;
  changeSettings(change: Partial<CompanySettings>): Promise<void>;
  /** A notice of the maker's, or one of the samples by its name. */
  addPopUp(popUp: PopUp | keyof typeof samplePopUps): Promise<void>;
  /** Any notice, to the clients on which the member listens; answers how many. `misbehave` knows "online/socket_check" and "online/socket_keep". */
  sendNotice(vid: string, notice: object): Promise<number>;
  /** Ends the sockets on which members hear of changes, in drive and boards, or lets them live on without a word. */
  breakNotices(how: "cut" | "silence"): Promise<void>;
  /** The maker releases a newer version. */
  offerUpdate(offer: Omit<Offer, "content">, content: FileContent): Promise<void>;
  /** The maker finds out that the running version is broken. */
  callBackVersion(): Promise<void>;
  /** How the sign-in codes of this profile are scanned from now on; at first by the member of its Halyx, with that one's app. */
  changePhone(change: Partial<Phone>): Promise<void>;
  expireCodes(): Promise<void>;
  /** The last one that the drive server has sent to this number; "" before. */
  phoneCode(phone: string): Promise<string>;
  /** Somebody has signed in to the account on a new device: the address of the page that tells its owner. */
  noteNewDevice(vid: string): Promise<string>;
  /** The Halyx of this profile. */
  halyx(): Promise<HalyxSettings>;
  /** Halyx says nothing of a change by itself: after another `vid`, send "halyx_didLogin". */
  changeHalyx(change: Partial<HalyxSettings>): Promise<void>;
  /** Answers how many clients were on the link to get it. */
  sendFromHalyx(name: string, record: object): Promise<number>;
  /** The same as a question; answers what the client says to it. */
  askFromHalyx(name: string, record: object): Promise<unknown>;
  /** The member quits Halyx, or starts it again. */
  runHalyx(isOn: boolean): Promise<void>;
}

/** The control server answers only these. */
export const controlNames: Readonly<Record<keyof Control, true>> = {
  requests: true,
  misbehave: true,
  behave: true,
  endSessions: true,
  members: true,
  companiesOf: true,
  guests: true,
  departments: true,
  addDepartment: true,
  changeDepartment: true,
  removeDepartment: true,
  addMember: true,
  changeMember: true,
  removeMember: true,
  growDirectory: true,
  spacesOf: true,
  addSpace: true,
  renameSpace: true,
  removeSpace: true,
  shareSpace: true,
  filesOf: true,
  addFile: true,
  putFile: true,
  putVersion: true,
  contentOf: true,
  renameFile: true,
  setRawName: true,
  moveFile: true,
  removeFile: true,
  shareFile: true,
  limitFile: true,
  documentText: true,
  editDocument: true,
  formAnswers: true,
  makeHostile: true,
  importedFile: true,
  addTemplate: true,
  askForFile: true,
  addMessage: true,
  announce: true,
  setVirusFlag: true,
  changePreview: true,
  growFiles: true,
  changeSettings: true,
  addPopUp: true,
  sendNotice: true,
  breakNotices: true,
  offerUpdate: true,
  callBackVersion: true,
  changePhone: true,
  expireCodes: true,
  phoneCode: true,
  noteNewDevice: true,
  halyx: true,
  changeHalyx: true,
  sendFromHalyx: true,
  askFromHalyx: true,
  runHalyx: true,
  ...boardControlNames,
};

type SentBytes = { readonly base64: string };

const writeArguments = (args: readonly unknown[]): string =>
  JSON.stringify(args.map((one) => (one instanceof Uint8Array ? { base64: Buffer.from(one).toString("base64") } : one)));

export const readArguments = (text: string): unknown[] =>
  (JSON.parse(text || "[]") as unknown[]).map((one) =>
    typeof one === "object" && one !== null && "base64" in one ? Buffer.from((one as SentBytes).base64, "base64") : one,
  );

/** Steers stand-ins of another process. */
export function openControl({ address, secret }: StandinsFile["control"]): Control {
  const call = async (name: string, args: readonly unknown[]): Promise<unknown> => {
    const headers = { authorization: `Bearer ${secret}` };
    const response = await fetch(`${address}/${name}`, { method: "POST", headers, body: writeArguments(args) });
    if (!response.ok) throw new Error(`${name}: ${await response.text()}`);
    return response.json();
  };
  const names = Object.keys(controlNames);
  return Object.fromEntries(names.map((name) => [name, (...args: unknown[]) => call(name, args)])) as unknown as Control;
}
