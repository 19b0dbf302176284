/*
 * Checks that names already loaded are asked for again when the shell reports GETPARTY_SUCCESS.
 */
import { expect, test, vi } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { useBoardNews } from "@/renderer/pages/blackboard/frame/useBoardNews";

test("a colleague's new name shows once the directory has brought it", async () => {
  let name = "周雨桐";
  const { board, bridge } = await openBoardPage(
    { setup: () => (useBoardNews(), () => undefined) },
    {
      shell: { answers: { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => true } },
      // `name` is read at each call, so the second request gets the new name.
      service: (method) => (method === "PartyManager.getMemberInfoList" ? [{ userId: "8", name }] : undefined),
    },
  );
  // The old name has to be loaded first, or there would be nothing to replace.
  await board.actions.getMemberInfoList(["8"]);
  name = "周语彤";
  bridge.emit("GETPARTY_SUCCESS");
  await vi.waitFor(() => expect(board.store.state.blackboard.userinfoMap["8"]?.name).toBe(name));
});
