import { h, type Component } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import Input from "@/renderer/pages/blackboard/components/Input/Input.vue";
import type { InputProps } from "@/renderer/pages/blackboard/components/Input/inputProps";

const board = {
  blackboard_id: "9223372036854775001",
  name: "手持终端 3.0 试产",
  creator_vid: "2",
  team_info: { teamid: "1", team_name: "终端产品部" },
} as unknown as BlackboardInfo;

const editor = (props: Partial<InputProps> = {}) =>
  h(
    "main",
    {
      style:
        "display: flex; flex-direction: column; justify-content: flex-end; height: 100%; padding: 24px; background: var(--nb_surface)",
    },
    [h(Input, { from: "", blackInfo: board, ...props })],
  );

/** Posts being written, each at the foot of a page. */
export const messageEditorWindows: Readonly<Record<string, Component>> = {
  "message-editor": () => editor(),
  "message-editor-closed": () => editor({ blackInfo: { ...board, post_constraint: { constraint_type: 1 } } }),
};
