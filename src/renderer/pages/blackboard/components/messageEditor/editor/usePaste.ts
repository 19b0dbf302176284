/*
 * Takes what is pasted or dropped and shares it out: text goes into the editor, pictures to
 * `pictures`, one document to `setCard`. Content comes from two sides, from the browser's event
 * and from the shell's clipboard, and `takeCopied` decides which of them counts. Whatever has to
 * be waited for runs through `bring`, which holds the place in the text and tells of failures, and
 * is handed to `pictures.awaitArrival`. The event's data must be read before the first wait, as
 * the browser gives it out no longer.
 */
import type { RichMessage } from "@/common/contract/boardRecords";
import type { CopiedContent } from "@/common/contract/shellModules";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { leftOutNote, picturesIn } from "@/renderer/editor/shared/picturesIn";
import type { HeldPlace, Place } from "@/renderer/editor/shared/HeldPlaces";
import { usePictureAddress } from "@/renderer/editor/usePictureAddress";
import { noteTaken } from "@/renderer/files/drag/takenFiles";
import { ownDragType } from "@/renderer/files/operations/useDropZone";
import { useSystemClipboard } from "@/renderer/files/operations/useSystemClipboard";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import {
  richMessagesToEditorValue,
  type EditorChild,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { isPictureName, lastPart } from "@/renderer/pages/blackboard/components/messageEditor/editor/pictureNames";
import { readCopiedHtml, type ReadMessages } from "@/renderer/pages/blackboard/components/messageEditor/editor/readCopiedHtml";
import { cardOf } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import type { useDriveItems } from "@/renderer/pages/blackboard/components/messageEditor/editor/useDriveItems";
import type { Pictures } from "@/renderer/pages/blackboard/components/messageEditor/editor/createPictures";
import type { LettrioItem } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

/**
 * Writes to a place that was settled beforehand, so the functions that read content needn't know
 * where it goes.
 */
type Put = (children: readonly EditorChild[]) => void;
type Host = {
  /** Without a place at the caret. */
  readonly put: (children: readonly EditorChild[], place?: Place) => void;
  /** Of the caret, while something is read that will stand there. */
  readonly holdPlace: () => HeldPlace;
  readonly caretTo: (event: DragEvent) => void;
  readonly pictures: Pictures;
  readonly setCard: (card: LettrioItem) => void;
  readonly drive: ReturnType<typeof useDriveItems>;
};

/** What the browser gives to a page that pastes; it can be read only at that moment. */
type EventContent = { readonly text: string; readonly html: string; readonly files: readonly File[] };

const logger = new Logger("renderer/pages/blackboard/usePaste");
/**
 * Empty strings, `false` and empty lists count as nothing; a single filled part is enough to make
 * it something.
 */
const holdsNothing = (content: EventContent | CopiedContent): boolean =>
  Object.values(content).every((part) => part === "" || part === false || (Array.isArray(part) && part.length === 0));
/**
 * The shell and the browser may end lines differently: "a\r\nb" and "a\nb" become the same text.
 */
const withoutReturns = (text: string): string => text.replaceAll("\r", "");

/** Without a display the browser has a clipboard of its own. Beside files it tells of no text. */
function isSameContent({ text, files }: EventContent, copied: CopiedContent): boolean {
  // With files on one side only, the texts decide.
  if (files.length === 0 || copied.files.length === 0) return withoutReturns(text) === withoutReturns(copied.text);
  const names = new Set(copied.files.map(lastPart));
  // The browser's files must all be among the copied names; the shell may know of more.
  return files.every(({ name }) => names.has(name));
}

/** Brings what was copied or is dropped into a message: text at the caret, pictures and a document below it. */
export function usePaste({ put, holdPlace, caretTo, pictures, setCard, drive }: Host) {
  const { Logic } = usePlatform();
  const { store } = useBoardWindow();
  const { realFiles } = useSystemClipboard();
  const tellFailure = useFailureNote();
  const { toast } = useMessages();
  const addressOf = usePictureAddress(() => {});
  const { blackboard: state } = store.state;

  /** One document can go with a message, and none with pictures: the others stay as addresses. */
  function takeIn(messages: readonly RichMessage[], putThere: Put = put): void {
    const stored = messages.flatMap(({ "hx_richmessage_bb.FILE_MESSAGE": file }) => file ?? []);
    pictures.addStored(stored);
    const links = messages.flatMap(({ "hx_richmessage_bb.LINK_MESSAGE": link }) => link ?? []);
    // The last link becomes the card, and only while there are no pictures. Of three links the
    // third is then the card and the first two are written as addresses. `links` is a fresh array,
    // so `pop` leaves the messages as they were.
    const card = pictures.list.value.length === 0 ? links.pop() : undefined;
    if (card) setCard(cardOf(card, drive.kindOf(card.link_url)));
    const items = messages.flatMap((message) => message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? []);
    const children = richMessagesToEditorValue(items)[0]?.children ?? [];
    // The blank keeps an address apart from the next one and from what is typed behind it.
    putThere([...children, ...links.map(({ link_url }) => ({ text: `${link_url} ` }))]);
  }

  const takeAll = async ({ messages, pictures: paths }: ReadMessages, putThere: Put): Promise<void> => {
    takeIn(messages, putThere);
    if (paths.length > 0) await pictures.addPaths(paths);
  };

  async function pasteCopied(copied: CopiedContent, files: readonly File[], putThere: Put): Promise<void> {
    const { text, html, image, card, isOfHalyx } = copied;
    // The store still has the messages that belong to this very html, so nothing has to be read
    // out of it.
    if (html !== "" && html === state.copyContent?.html) return takeIn(state.copyContent.messages, putThere);
    if (card !== "") return takeAll(await drive.pasteFromNimbra({ ...copied, files: realFiles(copied.files) }), putThere);

    const paths = realFiles(copied.files);
    // Speaks up only for content from elsewhere whose html has pictures; those aren't fetched on
    // this way.
    const tellLeftOut = (): unknown => !isOfHalyx && picturesIn(html).length > 0 && toast(leftOutNote);
    if (html !== "") {
      const hasMarks = state.LabSwitch["hide_markdown_rendering"] === 0;
      const read = readCopiedHtml({ html, isOfHalyx, files: paths }, { kindOf: drive.kindOf, hasMarks });
      // Html from elsewhere is used only if a message with `contenttype` 13 was read from it.
      // Otherwise its files, its text or its picture are tried below, in that order.
      if (isOfHalyx || read.messages.some(({ contenttype }) => contenttype === 13)) {
        tellLeftOut();
        return takeAll(read, putThere);
      }
    }
    // Files go before text, which may be no more than their names.
    if (paths.length > 0) return pictures.addPaths(paths);
    // Tables and texts bring a picture of themselves along.
    if (text !== "") {
      tellLeftOut();
      return putThere([{ text: withoutReturns(text) }]);
    }
    if (image !== "") return pictures.addScreen(image);
    if (files.length > 0) await pictures.addFiles(files);
    else tellLeftOut();
  }

  /** Of an announcement or of notes, where the drive server has them. */
  async function addPicturesOf(html: string): Promise<void> {
    const found = picturesIn(html);
    // A picture without an address drops out here, so the shorter list shows that some are left
    // out: of three with two addresses, two are added and the note appears.
    const addresses = found.flatMap(({ dataset }) => addressOf(dataset["src"] ?? "") ?? []);
    if (addresses.length < found.length) toast(leftOutNote);
    const read = async (address: string, at: number): Promise<File> => {
      const answer = await fetch(address);
      // `fetch` doesn't reject for an answer such as 404; without this an error page would be
      // added as a picture.
      if (!answer.ok) throw new Error(`a copied picture has not come: ${answer.status}`);
      const content = await answer.blob();
      return new File([content], `${at + 1}.png`, { type: content.type });
    };
    // One picture that fails makes the whole fail, and then none of them is added.
    if (addresses.length > 0) await pictures.addFiles(await Promise.all(addresses.map(read)));
  }

  /** What the browser has told counts when it has read another clipboard. */
  async function takeCopied(putThere: Put, told?: EventContent): Promise<void> {
    try {
      const copied = await Logic.getClipborad()
        .read()
        .catch((error: unknown) => {
          // Without content from the browser there is nothing to fall back on, so the error goes
          // on to `bring`.
          if (!told || holdsNothing(told)) throw error;
          logger.error("only what the browser has told is pasted", error);
        });
      // The shell's content is preferred, as it has paths, cards and the mark of its origin. It
      // must match what the browser told, if that told anything; otherwise the browser's content
      // is pasted with those parts empty.
      if (copied && !holdsNothing(copied) && (!told || isSameContent(told, copied))) await pasteCopied(copied, [], putThere);
      else if (told) await pasteCopied({ ...told, image: "", files: [], card: "", isOfHalyx: false }, told.files, putThere);
    } catch (error) {
      // Last resort: if working up the content fails, its plain text is still put in.
      if (!told?.text) throw error;
      logger.error("paste error", error);
      putThere([{ text: withoutReturns(told.text) }]);
    }
  }

  async function dropFiles(files: readonly File[], putThere: Put): Promise<void> {
    // A dropped file that bears the name of one in the store, and is no picture, goes in as that
    // drive item; the rest are added as files. With "a.docx" in the store, dropping it and "b.png"
    // gives one message and one added picture.
    const own = state.fileInfos.filter(({ name }) => !isPictureName(name) && files.some((file) => file.name === name));
    if (own.length > 0) takeIn(await drive.messagesOfItems(own), putThere);
    const others = files.filter(({ name }) => !own.some((item) => item.name === name));
    if (others.length > 0) await pictures.addFiles(others);
  }

  /** What is typed meanwhile stands behind it. */
  async function bring(come: (putThere: Put) => Promise<void>): Promise<void> {
    // Taken before anything is waited for. `now()` is asked only at the moment of writing, so
    // changes to the text in between are taken into account.
    const place = holdPlace();
    try {
      await come((children) => put(children, place.now()));
    } catch (error) {
      logger.error("what was pasted or dropped can't be taken", error);
      tellFailure(error);
      // Passed on so that `awaitArrival` learns that nothing has come.
      throw error;
    } finally {
      // Must happen on failure too, or the place would stay held.
      place.release();
    }
  }
  const paste = (told?: EventContent): void => pictures.awaitArrival(bring((putThere) => takeCopied(putThere, told)));

  const takeItems = (items: readonly UIFileItem[]): void =>
    pictures.awaitArrival(bring(async (putThere) => takeIn(await drive.messagesOfItems(items), putThere)));

  const typesOf = ({ dataTransfer }: DragEvent): readonly string[] =>
    [...(dataTransfer?.types ?? [])].map((type) => type.toLowerCase());
  const bringsOurs = (event: DragEvent): boolean =>
    state.dragged.length > 0 || typesOf(event).some((type) => type === "files" || type === ownDragType);

  return {
    takeItems,
    paste,
    /** Whether it is dealt with here. */
    onPaste({ clipboardData }: ClipboardEvent): boolean {
      const html = clipboardData?.getData("text/html") ?? "";
      if (!clipboardData) return false;
      if (html.includes("data-pm-slice")) {
        // The pictures are fetched apart from the text, so both happen: the editor pastes, as the
        // answer is false, and this adds the pictures.
        if (picturesIn(html).length > 0) pictures.awaitArrival(bring(() => addPicturesOf(html)));
        return false; // the text of an editor of ours comes as it was
      }
      const text = clipboardData.getData("text/plain");
      const files = [...clipboardData.files];
      // Plain text alone is put in at once, without asking the shell. Everything else needs the
      // shell's clipboard, which may know paths and cards.
      if (html === "" && files.length === 0 && text !== "") put([{ text: withoutReturns(text) }]);
      else paste({ text, html, files });
      return true;
    },
    dragover(event: DragEvent): void {
      if (!event.dataTransfer || !bringsOurs(event)) return;
      // Without this the browser would allow no drop here.
      event.preventDefault();
      event.dataTransfer.dropEffect = typesOf(event).includes(ownDragType) ? "move" : "copy";
    },
    drop(event: DragEvent): void {
      const { dataTransfer } = event;
      if (!dataTransfer || !bringsOurs(event)) return; // a text: the editor takes it
      event.preventDefault();
      event.stopPropagation();
      // Comes before the content is taken in, because both `put` and `holdPlace` go by the caret.
      caretTo(event);
      // Read now, since the data of a drop is gone once the event is over.
      const ids = dataTransfer.getData(ownDragType);
      const files = [...dataTransfer.files];
      if (ids !== "") noteTaken();
      // Messages that are dragged within the page are ready and go in without waiting. After them
      // come ids from the drive, and last the files of the machine.
      if (state.dragged.length > 0) takeIn(state.dragged);
      else if (ids !== "") {
        // The quotes that `JSON.stringify` adds keep ids apart: "1" is not found in a list that
        // holds just "12".
        takeItems(state.fileInfos.filter(({ id }) => id !== "" && ids.includes(JSON.stringify(id))));
      } else pictures.awaitArrival(bring((putThere) => dropFiles(files, putThere)));
    },
  };
}
