import type { Member } from "../company/company";
import { Random } from "../company/random";
import { timeUnit, type Board, type Post } from "./Boards";
import { textContent } from "./content";
import { vidOf, type BoardCompany } from "./rights";
import { boardNames, openings, replies } from "./words";
import { addPost } from "./writePosts";

const dayS = 86_400;

/** The sample's boards. Their last posts are from today, so that pages show times of every kind. */
export function growBoards(world: BoardCompany): void {
  const random = new Random(`${world.company.seed}, posts`);
  for (const [place, name] of boardNames.entries()) growBoard(world, random, name, place);
}

function growBoard(world: BoardCompany, random: Random, name: string, place: number): void {
  const { boards, company } = world;
  const regulars = company.members.slice(0, 10).filter((_, at) => (place + at) % 5 !== 4);
  const others = random.pickSome(company.members.slice(10), random.between(3, 20));
  const people = [...regulars, ...others];
  // The first two, whom people try the program as, have made some themselves.
  const creator = place % 4 < 2 ? (company.members[place % 4] as Member) : random.pick(people);
  const isPrivate = place % 5 === 3;
  const board = boards.add({
    creator: vidOf(creator),
    name,
    description: place % 3 === 0 ? "" : `${name}：同步进展，沉淀结论。`,
    teamId: isPrivate ? "" : String(company.root.id),
    isPrivate,
    vids: [...new Set([creator, ...people].map(vidOf))],
  });
  const count = random.between(8, 60);
  const daysAgo = place % 6 === 5 ? 30 : 0;
  growPosts(world, board, count, Math.floor(Date.now() / 1000) - daysAgo * dayS, random);
  for (const vid of board.vids) board.readFloors.set(vid, board.posts.length - (random.chance(0.3) ? random.between(1, 6) : 0));
}

/** So many more posts, the last one at that time. */
export function growPosts(world: BoardCompany, board: Board, count: number, untilS: number, random: Random): Post[] {
  const firstS = Math.max(untilS - count * 0.3 * dayS, untilS - 300 * dayS);
  const stepS = (untilS - firstS) / count;
  return Array.from({ length: count }, (_, at) => {
    const atS = firstS + (at + 1) * stepS;
    const createdAt = Math.floor(atS * timeUnit);
    const post = addPost(world, board.posts, {
      creator: random.pick(board.vids),
      content: textContent(random.pick(openings)),
      createdAt,
    });
    const answers = random.chance(0.3) ? random.between(1, 5) : 0;
    for (let n = 1; n <= answers; n += 1)
      addPost(world, post.replies, {
        creator: random.pick(board.vids),
        content: textContent(random.pick(replies)),
        createdAt: createdAt + Math.floor((n * stepS * timeUnit) / (answers + 1)),
      });
    return post;
  });
}
