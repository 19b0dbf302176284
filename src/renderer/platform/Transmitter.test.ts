/*
 * Checks which service calls a download leads to, and in what order, both for bringing this
 * machine's copies up to date and for saving copies to a chosen folder. The fake service notes its
 * calls as lines of text. The second test has one call refuse and expects the caller to hear of
 * it.
 */
import { expect, test } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { openTestPage } from "@/renderer/testPage.fixture";

const file = (fileItemId: number, versionState: number = VersionState.Not_Synced_Download, type = 2) => ({
  id: `f${fileItemId}`,
  fileItemId,
  type,
  versionState,
});
const upToDate = file(9, VersionState.Synced_UpToDate);
const [one, two, folder] = [file(1), file(2), file(3, VersionState.Not_Synced_Download, 1)];

/**
 * In the mixed case the file with key 9 is up to date and drops out, folder 3 goes to keepFolders,
 * 1 and 2 share one add, and the item without a key is passed over. In "recordOperation f9 9" the
 * last 9 is the operation's number, not the file's key.
 */
const cases = [
  { name: "what is up to date is left alone", target: upToDate, want: [] },
  {
    name: "files and folders of any number, by one call for each kind",
    target: [one, folder, upToDate, two, { ...file(4), fileItemId: undefined }],
    want: ["keepFolders 3", "add 1,2", "start 1,2"],
  },
  { name: "copies into a folder", target: [one, upToDate], savePath: "/to", want: ["download f1,f9 /to"] },
  { name: "a copy of what is here", target: [upToDate], savePath: "/to", want: ["download f9 /to", "recordOperation f9 9"] },
  { name: "a member who chooses no folder", target: [one], savePath: "", want: [] },
];
test.each(cases)("download: $name", async ({ target, savePath, want }) => {
  const calls: string[] = [];
  const { platform } = await openTestPage(
    { render: () => null },
    {
      shell: { modules: { windowManager: { showSaveDialog: async () => (savePath ? [savePath] : []) } } },
      service: (method, [first, second]) => {
        const name = method.split(".")[1] ?? "";
        if (name !== "oss")
          calls.push(
            [name, first, ...(typeof second === "object" || second === "Client" ? [] : [second ?? []].flat())].join(" "),
          );
        // The keys come back as the mission ids. Without an answer addAndStart would not call
        // start, and "start 1,2" would be missing.
        return name === "add" ? first : undefined;
      },
    },
  );
  // Drops whatever the opening of the page has called, so the comparison covers the download
  // alone.
  calls.length = 0;
  await platform.Transmitter.download(target, { userSelectSavePath: savePath !== undefined });
  // download does not wait for start or recordOperation, so one turn of the timer gives them time
  // to reach the service.
  await new Promise((resolve) => setTimeout(resolve));
  expect(calls).toEqual(want);
});

test.each([
  { refused: "FileOperationManager.download", target: upToDate, userSelectSavePath: true },
  { refused: "MissionManager.add", target: one, userSelectSavePath: false },
])("a download that could not begin is no success: $refused", async ({ refused, target, userSelectSavePath }) => {
  const { platform } = await openTestPage(
    { render: () => null },
    {
      shell: { modules: { windowManager: { showSaveDialog: async () => ["/full"] } } },
      service: (method) => {
        if (method === refused) throw -1;
      },
    },
  );
  // Both refused calls are awaited on the way to download, so their failure comes through; a
  // refused start would merely be logged.
  await expect(platform.Transmitter.download([target], { userSelectSavePath })).rejects.toThrow();
});
