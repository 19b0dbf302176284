/*
 * Checks when useDirectory turns to the service, and for what, with a page from the fixtures and a
 * service that answers from a fake directory. The helper open mounts the composable, and its after
 * runs one act and returns the short names of the calls that followed, in order. The first test
 * signs in here, the second follows Halyx.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { busKey, type Bus } from "@/renderer/bus/bus";
import { createDirectory } from "@/renderer/members/directory.fixture";
import { useDirectory } from "@/renderer/pages/index/leftBar/useDirectory";
import { openTestPage } from "@/renderer/testPage.fixture";

const names: Readonly<Record<string, string>> = {
  "LoginManager.checkContactTicket": "key",
  "PartyManager.syncAddressBook": "sync",
  "PartyManager.getPartyIdParentIdList": "map",
};

async function open(isStandalone: boolean) {
  const asked: string[] = [];
  const directory = createDirectory();
  const setup = () => {
    // Called inside setup so that its watchers and timers belong to a component's scope.
    useDirectory();
    return () => null;
  };
  const { app, bridge, store } = await openTestPage(
    { setup },
    {
      shell: { answers: { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => isStandalone } },
      service(method, args) {
        // Methods without a short name are answered but not noted, so the expected strings stay
        // free of them.
        if (names[method]) asked.push(names[method]);
        return directory.service(method, args);
      },
    },
  );
  /** What is asked of the service then, in short. */
  const after = async (act: () => void): Promise<string> => {
    // Calls from earlier acts must not count towards this one.
    asked.length = 0;
    act();
    // The calls follow one another through several awaits; the rounds give the later ones time to
    // be noted.
    for (let turn = 0; turn < 5; turn++) await flushPromises();
    return asked.join(" ");
  };
  const bus = app._context.provides[busKey as symbol] as Bus;
  return { answers: directory.answers, bridge, bus, store, after };
}

test("who has signed in here has the directory at once, and every notice, restart and return of the network keeps it", async () => {
  const { answers, bridge, bus, store, after } = await open(true);
  const isReady = () => store.state.contact.contactDataReady;
  expect(await after(() => store.commit("account_update", { corps: [{ corpid: "8" }] as never }))).toBe("key map sync");
  expect(isReady()).toBe(true);
  expect(await after(() => bus.emit("leftbar_syncAddressBook"))).toBe("sync");
  expect(await after(() => bridge.emit("GETPARTY_SUCCESS"))).toBe("map");
  // The key is asked for anew, but the map is not fetched a second time.
  expect(await after(() => bridge.emit("node_svr_restart"))).toBe("key sync");

  answers["LoginManager.checkContactTicket"] = () => false;
  // The watcher runs only on a change, so the network has to go before its return can be noticed.
  store.commit("status_update", { onLine: false });
  await after(() => bridge.emit("GETPARTY_ERROR"));
  expect([isReady(), store.state.contact.contactDataFailFlag]).toEqual([true, true]);
  answers["LoginManager.checkContactTicket"] = () => true;
  expect(await after(() => store.commit("status_update", { onLine: true }))).toBe("key sync");
});

test("for who follows Halyx nothing is fetched until something has opened the directory; then it follows, too", async () => {
  const { bus, store, after } = await open(false);
  expect(await after(() => store.commit("account_update", { corps: [{ corpid: "8" }] as never }))).toBe("");
  // The notice is dropped because followChanges does nothing until contactDataReady is set.
  expect(await after(() => bus.emit("leftbar_syncAddressBook"))).toBe("");
  // Stands for something else having opened the directory.
  store.commit("contact_updateContactDataReady", { contactDataReady: true, contactDataSyncing: false });
  expect(await after(() => bus.emit("leftbar_syncAddressBook"))).toBe("sync");
});
