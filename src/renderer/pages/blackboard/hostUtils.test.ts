/*
 * Opens a link as a bot's page would and checks which way out it takes, with Halyx and without it.
 */
import { expect, test } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";

test.each([
  [false, "halyx/openPage"],
  [true, "windowManager.openUnseen"],
])("the page that a bot offers opens (without Halyx: %s)", async (isAlone, opener) => {
  const answers = { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => isAlone };
  const { board, bridge } = await openBoardPage({ render: () => "" }, { shell: { answers } });
  await board.$utils.openPageInHalyx("https://a.test/?code=1");
  // Each sent entry is a list, so flattening finds the opener wherever it stands.
  const asked = bridge.sent.filter((sent) => JSON.stringify(sent).includes("https://a.test/?code=1")).flat();
  expect(asked).toContain(opener);
});
