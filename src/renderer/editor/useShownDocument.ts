import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { onScopeDispose, shallowRef, watch } from "vue";
import { readRecord } from "@/renderer/editor/documentRecord";
import { emptyRecord, isSameDocument, type DocumentRecord } from "@/renderer/editor/storedDocument";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import { openDocument } from "@/renderer/editor/shared/openDocument";
import { countHeldPlaces } from "@/renderer/editor/shared/HeldPlaces";
import { showUploads } from "@/renderer/editor/uploads/RunningUploads";
import { SentFiles } from "@/renderer/editor/uploads/SentFiles";
import { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { keptKeyOf, textKeeper } from "@/renderer/platform/textKeeper";

const logger = new Logger("renderer/editor/useShownDocument");

/** Changes that are not saved yet. */
type KeptDocument = {
  readonly written: DocumentRecord;
  /** What it was made of. */
  readonly base: Partial<DocumentRecord>;
  /** Their ids. */
  readonly sentFiles?: string[];
};

export type DocumentSource = {
  /** Shown from then on, whatever stands there. */
  readonly record?: Partial<DocumentRecord>;
  readonly isEditable?: boolean;
  /**
   * What the text belongs to, for those who may write it. Under this name unsaved changes are kept, and stand there again when
   * it is opened the next time: as a `change`, like any other.
   */
  readonly keptAs?: string;
  /** Begun for the member: it stands there as if they had written it, unless something of theirs is kept. */
  readonly draft?: Partial<DocumentRecord>;
  /** Stand at the end, likewise. */
  readonly attached?: readonly FileFieldInfo[];
  /** Takes away what was sent up for a text that is given up. It tells the member of a failure. */
  readonly dropFiles?: (fileIds: readonly string[]) => Promise<void>;
  /**
   * In a text that is only read, saves it with the box that was ticked. When that fails, the box goes back; without it, none can
   * be ticked.
   */
  readonly saveTick?: (written: WrittenDocument) => Promise<unknown>;
};

/** Which text is on view, and what becomes of its changes. */
export function useShownDocument(
  editor: () => Editor | undefined,
  source: DocumentSource,
  onChange: (written: WrittenDocument) => void,
  hasUpload: (uploadId: string) => boolean,
) {
  const { Logic } = usePlatform();
  const keyOf = (name: string): string => keptKeyOf("document", Logic.getCorpInfo(), name);
  onScopeDispose(textKeeper.writeNow);

  /** By the text that they were sent up for. That may go on, and end, while another one is on view. */
  const sentFiles = new Map<string, SentFiles>();
  function filesOf(name = ""): SentFiles {
    const files = sentFiles.get(name) ?? new SentFiles();
    sentFiles.set(name, files);
    return files;
  }

  /** What is on view was made of it. */
  let opened: { record: Partial<DocumentRecord>; document: Node } | undefined;
  /** Until it is known whether there are changes of an earlier time, nobody writes others. */
  const isReady = shallowRef(false);
  const isRestored = shallowRef(false);

  function show(record: Partial<DocumentRecord>, written = record): void {
    const shown = editor();
    if (!shown) return;
    opened = { record, document: readRecord(shown.schema, record) };
    openDocument(shown, (written === record ? opened.document : readRecord(shown.schema, written, hasUpload)).toJSON());
    shown.view.dispatch(showUploads(shown.state.tr)); // the toolbar, too, follows transactions alone
  }
  function describe(): WrittenDocument | undefined {
    const { state } = editor() ?? {};
    return state && opened && new WrittenDocument(state.doc, opened.record, opened.document, countHeldPlaces(state));
  }
  function tell(): void {
    const written = describe();
    if (written) onChange(written);
  }

  async function findKept(): Promise<KeptDocument | undefined> {
    const text = source.keptAs && (await textKeeper.read(keyOf(source.keptAs)));
    return text ? (JSON.parse(text) as KeptDocument) : undefined;
  }

  async function open(): Promise<void> {
    const { record = emptyRecord, keptAs } = source;
    isReady.value = false;
    isRestored.value = false;
    show(record);
    const found = await findKept().catch((error: unknown) => logger.error("kept texts can't be read", error));
    if (source.keptAs !== keptAs || opened?.record !== record) return; // another one is on view
    isReady.value = true;
    const { draft, attached = [] } = source;
    if (found && !isSameDocument(found.written, record)) {
      if (keptAs && !sentFiles.has(keptAs)) sentFiles.set(keptAs, new SentFiles(found.sentFiles));
      show(found.base, found.written);
      isRestored.value = true;
      tell();
    } else if (draft) {
      show(record, draft);
      hearUpdate();
    }
    const fields = attached.map((attrs) => ({ type: "fileField", attrs }));
    const shown = editor();
    if (fields.length > 0) shown?.commands.insertContentAt(shown.state.doc.content.size, { type: "paragraph", content: fields });
  }
  watch([() => source.record, () => source.keptAs], ([record = emptyRecord]) => {
    const isOnView = !source.isEditable && opened && isSameDocument(record, opened.record);
    if (!isOnView) void open();
  });

  /** Somebody has written something. */
  function hearUpdate(): void {
    if (!source.isEditable) return;
    const written = describe();
    if (!written) return;
    onChange(written);
    if (!source.keptAs) return;
    const { ids } = filesOf(source.keptAs);
    const state = (): KeptDocument => ({ written: written.record, base: written.base, sentFiles: ids });
    textKeeper.keep(keyOf(source.keptAs), () => JSON.stringify(state()));
  }

  function forget(): void {
    if (source.keptAs) textKeeper.forget(keyOf(source.keptAs));
    isRestored.value = false;
    sentFiles.delete(source.keptAs ?? "");
  }

  let ticks = Promise.resolve();
  /** One after the other: each is saved with those that were saved before. */
  function tick(box: HTMLInputElement): void {
    const shown = editor();
    const text = box.closest("li")?.lastElementChild;
    if (!shown || !text || source.isEditable) return;
    const place = shown.view.posAtDOM(text, 0) - 1;
    const { checked } = box;
    const of = opened;
    const set = (value: boolean): void => shown.view.dispatch(shown.state.tr.setNodeAttribute(place, "checked", value));
    ticks = ticks.then(async () => {
      if (!of || of !== opened) return; // a newer text has come
      const before = { ...of };
      set(checked);
      const written = describe()!;
      Object.assign(of, { record: written.record, document: shown.state.doc }); // whoever saves it may hand it back at once
      try {
        await source.saveTick?.(written);
      } catch {
        Object.assign(of, before);
        if (of === opened) set(!checked); // whoever saves it says why
      }
    });
  }

  return {
    isReady,
    isRestored,
    open,
    tell,
    tick,
    hearUpdate,
    /** It is saved. */
    forget,
    /** Done when its files are gone, too. */
    async giveUp(): Promise<void> {
      const files = filesOf(source.keptAs);
      forget();
      show(source.record ?? emptyRecord);
      tell();
      if (source.dropFiles) await files.giveUp(source.dropFiles);
    },
    /** Of the text on view. */
    sentFiles: (): SentFiles => filesOf(source.keptAs),
  };
}
