import type { Note } from "@/renderer/components/overlay/messages";
import { useMessages } from "@/renderer/components/overlay/overlays";

const patienceMs = 500;

/** For work that the member waits for: when it takes long a note says what is under way, and ends the wait if they like. */
export function useWaitingNote() {
  const { tips } = useMessages();

  /** `undefined` as soon as it is called off. */
  return async function waitFor<Result>(work: Promise<Result>, message: string): Promise<Result | undefined> {
    let note: Note | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const calledOff = new Promise<undefined>((resolve) => {
      const show = (): void =>
        void (note = tips({
          type: "none",
          message,
          duration: 0,
          operateDesc: "取消",
          operateHandler: () => resolve(undefined),
        }));
      timer = setTimeout(show, patienceMs);
    });
    try {
      return await Promise.race([work, calledOff]);
    } finally {
      clearTimeout(timer);
      note?.close();
    }
  };
}
