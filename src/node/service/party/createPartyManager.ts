import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import type { DirectorySyncNeeds } from "@/node/service/party/DirectorySync";
import { PartyManager } from "@/node/service/party/PartyManager";
import { StoredDirectory } from "@/node/service/party/StoredDirectory";

type Needs = Omit<DirectorySyncNeeds, "getDirectory"> & {
  readonly account: Pick<LoginAccount, "session">;
  readonly directoryStores: MapperConnectionHelper;
};

/** Each company's directory has one object for the life of the process: what writes to it takes turns, whoever comes back. */
export function createPartyManager({ account, directoryStores, ...needs }: Needs): PartyManager {
  const directories = new Map<string, StoredDirectory>();
  const getDirectory = (): StoredDirectory => {
    const { vlUin, corpId, vid } = account.session;
    const name = [vlUin, corpId, vid].join();
    const known = directories.get(name) ?? new StoredDirectory(directoryStores, vlUin, corpId, vid);
    directories.set(name, known);
    return known;
  };
  return new PartyManager({ ...needs, getDirectory });
}
