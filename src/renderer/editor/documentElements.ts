import type { Extensions } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { StarterKit } from "@tiptap/starter-kit";
import { Composing } from "@/renderer/editor/shared/Composing";
import { Mention } from "@/renderer/editor/shared/Mention";

/** What a document can hold. */
export const documentElements = (): Extensions => [
  StarterKit.configure({ blockquote: false, code: false, heading: { levels: [1, 2, 3] }, trailingNode: false }),
  TaskList,
  TaskItem.configure({ nested: true }),
  Mention,
  Composing,
];
