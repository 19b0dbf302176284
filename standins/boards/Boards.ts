import type { BlackboardPost, BoardTag, PostContent, UnreadAnchor } from "@/common/contract/boardRecords";
import { Random } from "../company/random";
import type { TaskList } from "./tasks";

/** A post or a reply. */
export type Post = {
  readonly id: string;
  /** Its place among the posts of the board or the replies of the post, from 1. */
  readonly floor: number;
  /** A member id, or that of a bot. */
  readonly creator: string;
  /** In units of 1/1,048,576 s. */
  readonly createdAt: number;
  /** Made by the client that sent it. */
  readonly appinfo: string;
  readonly kind: number;
  flag: number;
  isFolded: boolean;
  content: PostContent;
  /** Of a notice by the server itself: each person, and what stands behind the name. */
  readonly tips?: ReadonlyArray<{ readonly vid: readonly string[]; readonly tips: string }>;
  /** The post that this one, a reply to it, also went to the board of. */
  readonly quotes?: string;
  readonly copied?: BlackboardPost["cc_quote_post_info"];
  /** Who has given each, by the address of its picture. */
  readonly reactions: Map<string, string[]>;
  readonly tagIds: Set<string>;
  readonly replies: Post[];
};

export type Board = {
  readonly id: string;
  /** Grows with each new board. */
  readonly place: number;
  readonly creator: string;
  name: string;
  description: string;
  describedBy: string;
  describedAtS: number;
  /** A department whose people may read it and come in; "" for none. */
  teamId: string;
  isPrivate: boolean;
  /** Everybody in the team is a member. */
  readonly isForAll: boolean;
  archivedAt: number;
  isDeleted: boolean;
  /** People and bots. */
  vids: string[];
  /** Who may post and reply: 0 everybody, 1 managers, 2 managers and bots, 3 nobody. */
  postConstraint: number;
  replyConstraint: number;
  rules: { readonly areOn: boolean; readonly mustAttach: boolean; readonly leastWords: number };
  readonly posts: Post[];
  readonly tags: BoardTag[];
  /** The last floor that each member has read. */
  readonly readFloors: Map<string, number>;
  readonly anchors: Map<string, UnreadAnchor[]>;
  /** Since somebody has opened it. */
  taskList?: TaskList;
  /** Who has asked to be let in. */
  readonly requests: Set<string>;
};

/** What concerns somebody: 1 a mention in a post, 2 an answer, 3 a mention in a reply. */
export type Concern = {
  readonly boardId: string;
  readonly postId: string;
  readonly replyId: string;
  readonly kind: 1 | 2 | 3;
  readonly at: number;
};

type BoardHabits = { readonly notify: Map<string, number>; lab: Readonly<Record<string, number>>; concernsReadAt: number };

/** The boards of a company, and what each member has set for themselves. */
export class Boards {
  private readonly byId = new Map<string, Board>();
  private readonly habits = new Map<string, BoardHabits>();
  private readonly concerns = new Map<string, Concern[]>();
  private readonly ids: Random;
  private lastTime = 0;

  constructor(seed: string) {
    this.ids = new Random(`${seed}, boards`);
  }

  newId(): string {
    return String(this.ids.id());
  }

  /** No two changes happen at the same moment. */
  now(): number {
    const now = Math.floor((Date.now() / 1000) * timeUnit);
    this.lastTime = Math.max(now, this.lastTime + 1);
    return this.lastTime;
  }

  get all(): Board[] {
    return [...this.byId.values()];
  }

  find(id: string): Board | undefined {
    return this.byId.get(id);
  }

  add(facts: Pick<Board, "creator" | "name" | "teamId"> & Partial<Board>): Board {
    const board: Board = {
      id: this.newId(),
      place: this.byId.size + 1,
      description: "",
      describedBy: facts.creator,
      describedAtS: Math.floor(Date.now() / 1000),
      isPrivate: false,
      isForAll: false,
      archivedAt: 0,
      isDeleted: false,
      vids: [facts.creator],
      postConstraint: 0,
      replyConstraint: 0,
      rules: { areOn: false, mustAttach: false, leastWords: 0 },
      posts: [],
      tags: [],
      readFloors: new Map(),
      anchors: new Map(),
      requests: new Set(),
      ...facts,
    };
    this.byId.set(board.id, board);
    return board;
  }

  habitsOf(vid: string): BoardHabits {
    const known = this.habits.get(vid) ?? { notify: new Map<string, number>(), lab: {}, concernsReadAt: 0 };
    this.habits.set(vid, known);
    return known;
  }

  /** The latest first. */
  concernsOf(vid: string): readonly Concern[] {
    return this.concerns.get(vid) ?? [];
  }

  addConcern(vid: string, concern: Concern): void {
    this.concerns.set(vid, [concern, ...this.concernsOf(vid)]);
  }
}

export const timeUnit = 1_048_576;
