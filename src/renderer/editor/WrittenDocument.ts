import type { Node } from "@tiptap/pm/model";
import { forEachUpload } from "@/renderer/editor/uploads/RunningUploads";
import { linesOf, textOf, writeRecord } from "@/renderer/editor/documentRecord";
import type { DocumentRecord } from "@/renderer/editor/storedDocument";

type MentionInText = {
  readonly vid: string;
  readonly name: string;
  /** What the line says there, 40 signs at most. */
  readonly text: string;
};

/** A document as it stood at one moment. What it holds is worked out when somebody asks: most changes are a single letter. */
export class WrittenDocument {
  constructor(
    private readonly document: Node,
    /** What it was made of. When the server has another one by now, a colleague has written meanwhile. */
    readonly base: Partial<DocumentRecord>,
    private readonly openedDocument: Node,
    /** What was dropped or pasted, and will stand in it once it has been read. */
    private readonly arrivals = 0,
  ) {}

  get isChanged(): boolean {
    return !this.document.eq(this.openedDocument);
  }

  get record(): DocumentRecord {
    return writeRecord(this.document);
  }

  /** All that it says, line by line. */
  get text(): string {
    return linesOf(this.document).join("\n");
  }

  /** What it says in 200 signs at most, pictures and files included. Empty when there is nothing. */
  get summary(): string {
    const lines = linesOf(this.document).map((line) => line.trim());
    return cut(lines.filter((line) => line !== "").join(" "), 200);
  }

  /** In the document's order, each as often as it stands there. */
  get mentions(): readonly MentionInText[] {
    const mentions: MentionInText[] = [];
    this.document.descendants((node, _position, line) => {
      if (node.type.name !== "mention" || !line) return;
      const { uin: vid, character: name } = node.attrs as Readonly<Record<"uin" | "character", string>>;
      mentions.push({ vid, name, text: cut(textOf(line).trim(), 40) });
    });
    return mentions;
  }

  /** Files and pictures that are still being read or going up. The text is saved only without any. */
  get uploads(): number {
    let count = this.arrivals;
    forEachUpload(this.document, () => {
      count++;
    });
    return count;
  }
}

/** Between signs, not within one. */
const cut = (text: string, length: number): string => text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "");
