import { Mark, type Extensions } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { StarterKit } from "@tiptap/starter-kit";
import { linkSchemes, schemeOf } from "@/common/linkSchemes";
import { CaretInEmptyLine } from "@/renderer/editor/elements/CaretInEmptyLine";
import { fileField } from "@/renderer/editor/elements/fileField";
import { PageBreak } from "@/renderer/editor/elements/PageBreak";
import { Picture, type PictureOptions } from "@/renderer/editor/elements/Picture";
import { RoomToWrite } from "@/renderer/editor/elements/RoomToWrite";
import { tables } from "@/renderer/editor/elements/tables";
import { CompositionOverSelection } from "@/renderer/editor/shared/CompositionOverSelection";
import { HeldPlaces } from "@/renderer/editor/shared/HeldPlaces";
import { CaretAfterFocus } from "@/renderer/editor/shared/CaretAfterFocus";
import { mention } from "@/renderer/editor/shared/mention";

/** Without a scheme it is a host, which the library completes. */
const canBeFollowed = (address: string): boolean => {
  const scheme = schemeOf(address);
  return scheme === "" ? /^[^/?#.]/.test(address) : linkSchemes.some((one) => one === scheme);
};

/** What elements need of the page that shows them. */
type PageOfDocument = PictureOptions & {
  /** In a text that is only read. */
  readonly canTick: () => boolean;
};

/** With links that end where they do: what is typed behind one belongs to the sentence. */
const BasicElements = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map((element) =>
      element instanceof Mark && element.name === "link" ? element.extend({ inclusive: false }) : element,
    );
  },
});

/** What a document can hold. */
export const documentElements = ({ canTick, ...pictures }: Partial<PageOfDocument> = {}): Extensions => [
  BasicElements.configure({
    blockquote: false,
    code: false,
    trailingNode: false, // a click alone would change the text
    heading: { levels: [1, 2, 3] },
    link: {
      openOnClick: false,
      defaultProtocol: "https",
      isAllowedUri: canBeFollowed,
      HTMLAttributes: { target: null, rel: null },
    },
  }),
  TaskList,
  TaskItem.configure({
    nested: true,
    onReadOnlyChecked: () => canTick?.() ?? false,
    a11y: { checkboxLabel: ({ textContent }) => textContent || " " }, // the library's own is English
  }),
  ...tables,
  PageBreak,
  Picture.configure(pictures),
  fileField,
  mention,
  CompositionOverSelection,
  CaretAfterFocus,
  HeldPlaces,
  CaretInEmptyLine,
  RoomToWrite,
];
