import { Node } from "@tiptap/core";
import { DOMSerializer } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";
import { isDrawable } from "@/renderer/utils/measurePicture";

type PictureAttributes = {
  /** As the drive server has given it. */
  readonly src: string;
  /** While it goes up. */
  readonly uploadId: string;
};

export type PictureOptions = {
  /**
   * Where this page gets it from. Nothing for pictures of other servers: whoever writes a text could have all its readers'
   * programs ask there.
   */
  readonly addressOf: (picture: PictureAttributes) => string | undefined;
};

const readAttributes = (element: HTMLElement): PictureAttributes => ({
  src: element.dataset["src"] ?? element.getAttribute("src") ?? "",
  uploadId: element.dataset["uploadId"] ?? "",
});

export const Picture = Node.create<PictureOptions>({
  name: "image",
  group: "block",
  draggable: true,
  addOptions: () => ({ addressOf: () => undefined }),
  // What comes from outside stands below it, wherever on the picture the pointer is: no line says otherwise.
  extendNodeSchema: ({ name }) => (name === "image" ? { disableDropCursor: ({ dragging }: EditorView) => !dragging } : {}),
  addAttributes: () => ({
    src: {
      default: "",
      parseHTML: (element) => readAttributes(element).src, // the library takes the page's own way to it
      validate(value) {
        if (typeof value !== "string" || !/^(?:https?:.*)?$/i.test(value)) throw new RangeError("a picture has no such address");
      },
    },
    uploadId: { default: "", parseHTML: (element) => readAttributes(element).uploadId, validate: "string" },
  }),
  parseHTML() {
    const { addressOf } = this.options;
    return [{ tag: "img", getAttrs: (element) => (addressOf(readAttributes(element)) === undefined ? false : null) }];
  },
  renderHTML({ node }) {
    const picture = node.attrs as PictureAttributes;
    const { src, uploadId } = picture;
    return [
      "img",
      { class: "nb_docEditor_picture", src: this.options.addressOf(picture), "data-src": src, "data-upload-id": uploadId },
    ];
  },
  addNodeView: () => (props) => {
    const { type } = props.node;
    const picture = DOMSerializer.renderSpec(document, type.spec.toDOM!(props.node)).dom as HTMLImageElement;
    picture.style.visibility = "hidden"; // the browser draws nothing of it before its size is known
    const show = (): void => void (picture.style.visibility = "");
    picture.onerror = show;
    picture.onload = () => {
      if (isDrawable(picture)) return show();
      picture.onload = null;
      picture.src = "data:,"; // shows as a broken one
    };
    return { dom: picture };
  },
  renderText: () => "[图片]",
});
