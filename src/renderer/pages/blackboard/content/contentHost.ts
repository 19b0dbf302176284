import { inject, type InjectionKey } from "vue";

/** What the contents of posts ask of the window that shows them. What they read here is reactive. */
export type ContentHost = {
  /** The signed-in member. */
  readonly me: string;
  /** Without the complex styles of Markdown. */
  readonly isPlain: boolean;
  /** What the member is called today. Without a name it is asked for, and comes later. */
  readonly findName: (vid: string) => string | undefined;
  readonly openLink: (address: string) => void;
  readonly openBoard: (boardId: string) => void;
  readonly viewProfile: (vid: string) => void;
};

export const contentHostKey: InjectionKey<ContentHost> = Symbol("contentHost");

export function useContentHost(): ContentHost {
  const host = inject(contentHostKey);
  if (!host) throw new Error("posts need the window around them");
  return host;
}
