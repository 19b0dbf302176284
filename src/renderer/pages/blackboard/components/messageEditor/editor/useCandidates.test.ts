import { expect, test, vi } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { useCandidates } from "@/renderer/pages/blackboard/components/messageEditor/editor/useCandidates";

test("without Halyx the company's directory knows who can be mentioned", async () => {
  let candidates!: ReturnType<typeof useCandidates>;
  const setup = () => {
    const trigger = () => ({ kind: "mention" as const, keyword: "欧阳", at: 3, length: 3 });
    candidates = useCandidates(trigger, { from: () => "", commands: () => [], translate: (text) => text, onCommand() {} });
    return () => undefined;
  };
  await openBoardPage(
    { setup },
    {
      shell: { answers: { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => true } },
      service: (method, [text]) =>
        method === "PartyManager.searchUsers" ? [{ userId: "8", name: `${String(text)}新`, leaf: true, iconurl: "" }] : undefined,
    },
  );
  await vi.waitFor(() => expect(candidates.entries.value.flat()).toContainEqual(expect.objectContaining({ name: "欧阳新" })));
  expect(await candidates.choose("8")).toEqual([{ type: "mention", character: "欧阳新", uin: "8" }]);
});
