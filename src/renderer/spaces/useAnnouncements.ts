import type { AnnouncementMessage } from "@/common/contract/boardServices";
import { Vorlix_WhiteBoardFunc } from "@/common/wire/spaces";
import { emptyRecord, parseRecord, type DocumentRecord } from "@/renderer/editor/storedDocument";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import { usePlatform } from "@/renderer/platform/platform";

export type Announcement = {
  readonly record: DocumentRecord;
  /** What it says, in short. Without it there is none. */
  readonly summary: string;
  /** Who has published it. */
  readonly vid: string;
  /** When, in seconds. */
  readonly time: number;
};

export const announcementOf = (space_id: string) => ({ type: Vorlix_WhiteBoardFunc.kSpaceWhiteBoard, space_id });

/** One that can't be read is none. */
function parse(content: string): Pick<Announcement, "record" | "summary"> {
  try {
    const { summary, ...record } = parseRecord(content);
    return { record, summary };
  } catch {
    return { record: emptyRecord, summary: "" };
  }
}

/** What the members of a space should know: one document a space, which the server keeps. */
export function useAnnouncements() {
  const { Api } = usePlatform();

  async function read(spaceId: string): Promise<Announcement> {
    const answer = await Api.getwhiteboard(announcementOf(spaceId));
    if (!answer) throw new Error("the announcement was not read");
    const { content, vid, time } = answer;
    return { ...parse(content), vid, time };
  }

  const changeOf = (spaceId: string, { record, summary }: WrittenDocument, counted: object = {}) => ({
    ...announcementOf(spaceId),
    oss_msg: { content_has_at: 0, content_has_attach: 0, publish_is_manager: 0, space_name: "", ...counted },
    content: JSON.stringify({ ...record, summary }),
  });

  return {
    read,
    // Both in place of what is there: whoever saves has to know that first.
    write: (spaceId: string, written: WrittenDocument): Promise<void> => Api.setwhiteboard(changeOf(spaceId, written)),
    /** Answers the messages that were refused. */
    async publish<Message extends AnnouncementMessage>(
      spaceId: string,
      written: WrittenDocument,
      counted: object | undefined,
      messages: readonly Message[],
    ): Promise<readonly Message[]> {
      const answer = await Api.publishwhiteboard({ ...changeOf(spaceId, written, counted), messages });
      return (answer?.refused ?? []).map((at) => messages[at]!);
    },
  };
}
