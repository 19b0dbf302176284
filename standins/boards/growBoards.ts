/*
 * Fills a world with its sample boards: growBoards makes each board, has growPosts write its
 * posts, adds tasks to some and hostile content to one, and sets what is unread last. A single
 * Random, seeded from the company, runs through all of it, so one more or one fewer draw changes
 * everything that is drawn later. Times count back from the present moment and differ between
 * runs. growPosts can also lengthen a board later, since it goes on from the last post.
 */
import { PostFlag, type PostContent, type RichMessageItem } from "@/common/contract/boardRecords";
import { reactionChoices } from "@/common/emoji";
import { boards as settings } from "@/common/packageFacts";
import type { Member } from "../company/company";
import { Random } from "../company/random";
import { timeUnit, type Board, type Post } from "./Boards";
import { botVids, findBot } from "./bots";
import { textContent } from "./content";
import { hostileName, hostilePosts, hostileReaction, hostileTag, hostileTasks } from "./hostilePosts";
import { vidOf, vidsOf, type BoardCompany } from "./rights";
import { growTasks } from "./growTasks";
import { newTaskList, type WrittenColumn } from "./tasks";
import { boardNames, openings, replies, tagTexts } from "./words";
import { addPost, noteConcerns } from "./writePosts";

const dayS = 86_400;
const largePosts = 5_000;
/**
 * How many posts at the end of a board leaveUnread looks through for mentions.
 */
const unreadMentions = 5;
/** In the lists of the first boards. */
const taskCounts = [300, 12, 0];

/**
 * The sample's forty boards, of every kind: for all, for a team, private, archived; with rules, with bots, very long, hostile. Their last
 * posts are from today, so that pages show times of every kind.
 */
export function growBoards(world: BoardCompany): void {
  const { boards, company } = world;
  const random = new Random(`${company.seed}, posts`);
  const [first, second] = company.members as [Member, Member];
  const root = String(company.root.id);
  const nowS = Math.floor(Date.now() / 1000);

  /** Most of the first ten members, whom people try the program as, and some others. */
  const choosePeople = (place: number): Member[] => [
    ...company.members.slice(0, 10).filter((_, at) => (place + at) % 6 !== 5),
    ...random.pickSome(company.members.slice(10), random.between(3, 20)),
  ];
  const grow = (facts: Pick<Board, "name" | "teamId"> & Partial<Board>, count: number, daysAgo = 0): Board => {
    const people = choosePeople(boards.all.length);
    const creator = facts.creator ?? vidOf(random.chance(0.4) ? random.pick([first, second]) : random.pick(people));
    // Spread before `facts` below, so a description that is given wins over this one.
    const described = random.chance(0.7) ? { description: `${facts.name}：同步进展，沉淀结论。` } : {};
    // The creator comes first, which growHostile relies on. Given members are added to the chosen
    // people and don't replace them, so `vids` has to follow `facts` in the call below.
    const vids = [...new Set([creator, ...people.map(vidOf), ...(facts.vids ?? [])])];
    const board = boards.add({ ...described, ...facts, creator, vids });
    growPosts(world, board, count, nowS - daysAgo * dayS, random);
    return board;
  };

  grow({ name: "全员公告", teamId: root, creator: vidOf(first), isForAll: true, postConstraint: 2 }, 12);
  for (const [place, name] of boardNames.company.entries()) {
    const rules = place === 1 ? { rules: { areOn: true, mustAttach: false, leastWords: 10 } } : {};
    // The first board gets all bots, the second all but the first bot, the third all but the first
    // two.
    const withBots = place < 3 ? { vids: botVids.slice(place) } : {};
    const board = grow({ name, teamId: root, ...rules, ...withBots }, random.between(8, 80), place % 6 === 5 ? 30 : 0);
    // The first three boards get a task list, the third one with no tasks in it.
    if (place < taskCounts.length) growTasks(world, board, taskCounts[place] as number, random);
  }
  for (const [name, department] of boardNames.teams) {
    const team = company.departments.find((one) => one.name === department);
    if (!team) continue;
    // At most twelve of the team. grow adds its own choice of people, so a team's board can have
    // members from outside.
    const own = company.members.filter((member) => company.isWithin(member, team.id)).slice(0, 12);
    grow({ name, teamId: String(team.id), vids: own.map(vidOf) }, random.between(5, 40));
  }
  for (const name of boardNames.private) grow({ name, teamId: "", isPrivate: true }, random.between(5, 40));
  for (const [place, name] of boardNames.archived.entries()) {
    const board = grow({ name, teamId: root }, random.between(20, 60), 100 * (place + 1));
    // A day after the last post: the first archived board ends 100 days ago and was archived 99
    // days ago. It is set after grow, and leaveUnread needs it.
    board.archivedAt = (nowS - (100 * (place + 1) - 1) * dayS) * timeUnit;
  }
  for (const name of ["周五足球", "手冲咖啡", "二手交换", "Kubernetes 入门"]) {
    const board = grow({ name, teamId: root, creator: vidOf(company.members[20] as Member) }, random.between(5, 30));
    // grow mixes its own choice of people into the members, so these two can only be taken out
    // afterwards.
    board.vids = board.vids.filter((vid) => vid !== vidOf(first) && vid !== vidOf(second)); // to be joined
  }
  grow({ name: "十年大事记", teamId: root }, largePosts);
  growHostile(world, grow({ name: hostileName, teamId: root, description: hostileName, place: 0 }, 2)); // last in every list

  // Comes last because it depends on archivedAt and on the members, and both are still changed
  // after grow.
  for (const board of boards.all) leaveUnread(world, board, random);
}

/** Some members have yet to read the end. What mentions them there is news for them. */
function leaveUnread(world: BoardCompany, board: Board, random: Random): void {
  for (const vid of vidsOf(world, board)) {
    // An archived board has been read to its end by everybody.
    const unread = board.archivedAt === 0 && random.chance(0.3) ? random.between(1, 6) : 0;
    // With 80 posts and 3 unread the floor is 77. A board shorter than the number drawn stays at
    // 0, with everything unread.
    board.readFloors.set(vid, Math.max(0, board.posts.length - unread));
  }
  for (const post of board.posts.slice(-unreadMentions)) {
    noteConcerns(world, board, post);
    for (const reply of post.replies) noteConcerns(world, board, post, reply);
  }
}

function growHostile(world: BoardCompany, board: Board): void {
  const list = newTaskList(world, board);
  // The copy shares its `tasks` array with `list`, so the tasks pushed to `list` below are in the
  // board's list too.
  board.taskList = { ...list, description: hostileName };
  for (const content of hostileTasks) {
    const cells = new Map(Object.entries(content) as Array<[WrittenColumn, unknown]>);
    list.tasks.push({
      id: world.boards.newId(),
      creator: board.creator,
      createdAtS: list.describedAtS,
      cells,
      discussPostId: "",
    });
  }
  board.tags.push({ tagid: world.boards.newId(), text: hostileTag });
  for (const content of hostilePosts) {
    // The second member writes the post, or the creator when there is no other. The same content
    // follows as a reply, so that both places have to draw it.
    const post = addPost(world, board.posts, { creator: board.vids[1] ?? board.creator, content });
    post.tagIds.add(board.tags.at(-1)?.tagid ?? "");
    post.reactions.set(hostileReaction, [board.creator]);
    addPost(world, post.replies, { creator: board.creator, content });
  }
}

/** So many more posts, the last one at that time. */
export function growPosts(world: BoardCompany, board: Board, count: number, untilS: number, random: Random): void {
  const lastS = (board.posts.at(-1)?.createdAt ?? 0) / timeUnit;
  // Allows 0.3 days for each post and 300 days at most: 40 posts spread over 12 days, 5,000 over
  // 300. It never starts before the last post there is, which keeps times in order when a board
  // grows again.
  const firstS = Math.max(lastS, untilS - Math.min(count * 0.3, 300) * dayS);
  // A count of 0 divides by zero, but the loop that would use the result doesn't run then.
  const stepS = Math.max(0, untilS - firstS) / count;
  const people = vidsOf(world, board);
  // Only a board without tags gets some, so growing it again adds none. decorate picks from these
  // tags and needs at least one.
  if (board.tags.length === 0)
    board.tags.push(...random.pickSome(tagTexts, 3).map((text) => ({ tagid: world.boards.newId(), text })));
  for (let at = 1; at <= count; at += 1) {
    const createdAt = Math.floor((firstS + at * stepS) * timeUnit);
    const creator = random.pick(people);
    const post = addPost(world, board.posts, { creator, createdAt, content: writeContent(world, creator, people, random) });
    decorate(world, board, post, random);
    const answers = random.chance(0.25) ? random.between(1, 6) : 0;
    for (let n = 1; n <= answers; n += 1) {
      // Spreads the answers evenly before the next post is due: three of them come after a
      // quarter, a half and three quarters of the step.
      const answeredAt = createdAt + Math.floor((n * stepS * timeUnit) / (answers + 1));
      addPost(world, post.replies, {
        creator: random.pick(people),
        createdAt: answeredAt,
        content: textContent(random.pick(replies)),
      });
    }
  }
}

function writeContent({ company }: BoardCompany, creator: string, people: readonly string[], random: Random): PostContent {
  const bot = findBot(creator);
  // A bot's posts are its own answers, not one of the openings.
  if (bot) return bot.answer("", "");
  const text = random.pick(openings);
  const vid = random.pick(people);
  // The person may be a bot, so bots are looked up first and the company is asked only for the
  // others.
  const mention: RichMessageItem = {
    content_type: 5,
    at_msg: { uin: vid, name: findBot(vid)?.name ?? company.nameOf(BigInt(vid)) },
  };
  if (random.chance(0.15)) return textContent(mention, ` ${text}`);
  return random.chance(0.15) ? textContent(text, { content_type: 3, text_msg: { content: "[微笑]" } }) : textContent(text);
}

function decorate(world: BoardCompany, board: Board, post: Post, random: Random): void {
  if (random.chance(0.2))
    for (const { url } of random.pickSome(reactionChoices(settings.reactions), random.between(1, 3)))
      post.reactions.set(url, random.pickSome(vidsOf(world, board), random.between(1, 4)));
  if (random.chance(0.1)) post.tagIds.add(random.pick(board.tags).tagid);
  // One draw decides, so a post has one fate at most: 0.05 deletes it, 0.08 folds it, and from 0.1
  // on it stays as it is. A deleted post loses its content but keeps its place in the list.
  const fate = random.next();
  if (fate < 0.04) post.flag = PostFlag.MODIFY_FLAG;
  else if (fate < 0.07) Object.assign(post, { flag: PostFlag.DELETE_FLAG, content: { messages: [] } });
  else if (fate < 0.1) post.isFolded = true;
}
