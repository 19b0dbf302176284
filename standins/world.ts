import { randomBytes } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BoardNotices } from "./boards/BoardNotices";
import { Boards } from "./boards/Boards";
import { growBoards } from "./boards/growBoards";
import { AccessChanges } from "./company/accessChanges";
import type { Company, Member } from "./company/company";
import { DirectoryChanges } from "./company/directoryChanges";
import { FileChanges } from "./company/fileChanges";
import { growAnnouncements } from "./company/growAnnouncements";
import { growCompany, growSecondCompany } from "./company/growCompany";
import { growMessages } from "./company/growMessages";
import { followNews } from "./company/news";
import { SpaceChanges } from "./company/spaceChanges";
import { DocumentImports } from "./documents/DocumentImports";
import { DocumentSessions } from "./documents/DocumentSessions";
import { Filehub } from "./drive/filehub";
import type { NewDevice } from "./drive/newDevices";
import { NoticeSockets } from "./drive/noticeSockets";
import { Previews } from "./drive/previews";
import { Sessions } from "./drive/sessions";
import type { OwnSettings } from "./drive/settings";
import { Templates } from "./drive/templates";
import { Faults } from "./faults";
import type { HalyxSettings } from "./halyx/settings";
import { Journal } from "./journal";
import { SignInCodes } from "./signInCodes";
import { Storage, type StorageMemory } from "./storage/storage";

/** One company, what its members do in it, and what they keep there for themselves. */
type CompanyParts = {
  readonly company: Company;
  readonly directory: DirectoryChanges;
  readonly spaces: SpaceChanges;
  readonly files: FileChanges;
  readonly access: AccessChanges;
  readonly settings: Map<Member, OwnSettings>;
  readonly templates: Templates;
  readonly filehub: Filehub;
  readonly boards: Boards;
  /** By the ids of their tasks. */
  readonly popUpsSeen: Map<Member, Set<string>>;
  readonly popUpsClosed: Map<Member, Set<string>>;
};

/** What outlives the stand-ins' process. */
export type Memory = {
  /** The sample's own comes first. */
  readonly companies: readonly CompanyParts[];
  readonly sessions: Sessions;
  /** What is set in the Halyx of each client's profile. */
  readonly halyxes: Map<string, { settings: HalyxSettings }>;
  /** The same for all: members send each other links that it enciphers. */
  readonly tokenKey: string;
  readonly storage: StorageMemory;
  /** Clients keep addresses that begin with it, those of small pictures among them. 0 before the first start. */
  readonly drive: { port: number };
};

/** What all stand-ins share, as a company sees it. */
export type World = CompanyParts &
  Omit<Memory, "companies" | "storage"> & {
    readonly storage: Storage;
    readonly codes: SignInCodes;
    /** Who has scanned a sign-in page's code and is on the way to the drive server, by what the page brings along. */
    readonly scans: Map<string, Member>;
    /** The last code sent to each phone. */
    readonly phoneCodes: Map<string, string>;
    /** By the code that signs them out. */
    readonly newDevices: Map<string, NewDevice>;
    readonly journal: Journal;
    readonly faults: Faults;
    readonly notices: NoticeSockets;
    readonly boardNotices: BoardNotices;
    readonly previews: Previews;
    readonly documentSessions: DocumentSessions;
    readonly documentImports: DocumentImports;
    /** By id. */
    readonly hostileDocuments: Set<string>;
    /** Where the drive server answers: what the links in its replies begin with. */
    origin: string;
    /** One for each company on the same servers, all with the same sessions. The sample's own comes first. */
    readonly worlds: readonly World[];
  };

export const newKey = (): string => randomBytes(16).toString("hex").toUpperCase();

export const partsOf = (company: Company): CompanyParts => ({
  company,
  directory: new DirectoryChanges(company),
  spaces: new SpaceChanges(company),
  files: new FileChanges(company),
  access: new AccessChanges(company),
  settings: new Map(),
  templates: new Templates(),
  filehub: new Filehub(),
  boards: new Boards(company.seed),
  popUpsSeen: new Map(),
  popUpsClosed: new Map(),
});

/** Of servers that have just been set up. */
export const newServers = (): Omit<Memory, "companies"> => ({
  sessions: new Sessions(),
  halyxes: new Map(),
  tokenKey: newKey(),
  storage: { grantKey: newKey(), port: 0 },
  drive: { port: 0 },
});

/** The same seed grows the same companies. */
export function growMemory(seed: string): Memory {
  const first = growCompany(seed);
  // Neither of the first two members, whom people and tests try everything else as.
  const second = growSecondCompany(seed, first.members[2] as Member);
  const companies = [first, second].map(partsOf);
  growMessages(first, (companies[0] as CompanyParts).access);
  growAnnouncements(first);
  return { companies, ...newServers() };
}

/** Contents of files lie in that folder. */
export function openWorld({ companies, storage, ...shared }: Memory, storageFolder: string): World {
  const [journal, faults] = [new Journal(), new Faults()];
  const notices = new NoticeSockets(shared.sessions, journal, faults);
  const common = {
    ...shared,
    storage: new Storage(storageFolder, storage, journal, faults),
    codes: new SignInCodes(),
    previews: new Previews(),
    documentSessions: new DocumentSessions(),
    documentImports: new DocumentImports(),
    hostileDocuments: new Set<string>(),
    scans: new Map(),
    phoneCodes: new Map(),
    newDevices: new Map(),
    journal,
    faults,
    notices,
    boardNotices: new BoardNotices(shared.sessions, journal, faults),
    origin: "",
  };
  const everyCompany = companies.map(({ company }) => company);
  for (const company of everyCompany) company.partners = everyCompany.filter((other) => other !== company);
  const worlds: World[] = [];
  for (const parts of companies) {
    worlds.push({ ...parts, ...common, worlds });
    followNews(parts.company, {
      tell: (news) => notices.tell(parts.company, news),
      send: (to, notice) => notices.send(to, notice),
    });
  }
  const [first] = worlds as [World];
  if (first.boards.all.length === 0) growBoards(first); // also for whoever began before there were any
  return first;
}

/** One that nobody remembers. */
export const makeWorld = (seed: string): World =>
  openWorld(growMemory(seed), join(tmpdir(), `nimbra-storage-${randomBytes(8).toString("hex")}`));

/** That of the company in which this is somebody's member id. */
export const worldOf = ({ worlds }: World, vid: bigint): World | undefined => worlds.find(({ company }) => company.member(vid));
