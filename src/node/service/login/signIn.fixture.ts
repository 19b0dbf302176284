/*
 * Builds a real `SignIn` over a made-up account whose user carries the given ids and drive folder.
 * The store is opened from a file, and broadcasts land in an array instead of reaching pages.
 */
import type { SseMessage } from "@/common/contract/sseMessages";
import { User } from "@/node/model/db_model/public_domain_model/User";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { SignedOutError } from "@/node/service/login/SignedOutError";
import { SignIn } from "@/node/service/login/SignIn";
import type { DriveRequests } from "@/node/service/rest/bindRequests";

export type TestSignIn = SignIn & {
  /** What the pages have been told. */
  readonly told: SseMessage[];
  /** As the account does it. */
  leave(): Promise<void>;
};

type Who = { readonly corpId: string; readonly vid: string; readonly rootDirectory?: string };

/** A sign-in without an account behind it, over a store at `file`. */
export function openTestSignIn(file: string, { corpId, vid, rootDirectory = "" }: Who, rest: DriveRequests): TestSignIn {
  const over = new AbortController();
  const told: SseMessage[] = [];
  const user = Object.assign(new User(), { vlUin: "7", lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid, rootDirectory });
  // Both writers do nothing, so changing the account through them leaves `user` as it was set
  // here.
  const account = { user, signal: over.signal, update: async () => {}, changeRootDirectory: async () => {} };
  const openStore = () => new UserSQLiteOpenHelper(file, async () => {}).open();
  const signIn = new SignIn({ account, rest, openStore, broadcast: (message) => told.push(message) });
  return Object.assign(signIn, {
    told,
    leave(): Promise<void> {
      // The abort comes first, so the account's signal already carries `SignedOutError` as its
      // reason while `end` runs.
      over.abort(new SignedOutError());
      return signIn.end();
    },
  });
}
