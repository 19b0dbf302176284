/*
 * Gives a board a new task list with randomly filled tasks, in place of any list it had. Each task
 * starts from a title, and `sometimes` adds every other cell or leaves it out, so a missing cell
 * is a missing key in the map.
 */
import type { Random } from "../company/random";
import type { Board } from "./Boards";
import type { BoardCompany } from "./rights";
import { newTaskList, type Task, type WrittenColumn } from "./tasks";
import { tagTexts, taskTitles } from "./words";

type Cell = [WrittenColumn, unknown];

const hourS = 3_600;
const dayS = 24 * hourS;

/** Tasks in every state: open and done, late, due this week and next, of everybody and nobody. */
export function growTasks(world: BoardCompany, board: Board, count: number, random: Random): void {
  const nowS = Math.floor(Date.now() / 1000);
  // Keeps only those whom the company knows as members, so nobody else makes a task or is assigned
  // one.
  const people = board.vids.filter((vid) => world.company.member(BigInt(vid)));
  // The value is worked out before the chance is drawn, so its own draws are used up even when the
  // cell is left out.
  const sometimes = (share: number, name: WrittenColumn, value: unknown): Cell[] => (random.chance(share) ? [[name, value]] : []);
  const grow = (place: number): Task => {
    const cells: Cell[] = [
      ["title", `${random.pick(taskTitles)} ${place + 1}`],
      ...sometimes(0.6, "deadline", nowS + random.between(-10, 20) * dayS + random.between(0, 23) * hourS),
      ...sometimes(0.4, "status", 1),
      ...sometimes(0.7, "assignor", random.pick(people)),
      ...sometimes(0.3, "tags", random.pickSome(tagTexts, random.between(1, 3))),
      ...sometimes(0.6, "priority", random.between(1, 4)),
      ...sometimes(0.2, "remarks", "先确认范围，再排期。\n负责人每天更新进度。"),
    ];
    // One task an hour, the last an hour ago: of 300 tasks the first is 300 hours old.
    const createdAtS = nowS - (count - place) * hourS;
    return { id: world.boards.newId(), creator: random.pick(people), createdAtS, cells: new Map(cells), discussPostId: "" };
  };
  board.taskList = { ...newTaskList(world, board), description: "按优先级处理，完成后请打勾。" };
  board.taskList.tasks.push(...Array.from({ length: count }, (_, place) => grow(place)));
}
