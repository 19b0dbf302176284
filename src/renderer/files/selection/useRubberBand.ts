import { onScopeDispose, shallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FileListHandle, RowPlace } from "@/renderer/files/list/FileListProps";
import type { FilesSelection, FilesView } from "@/renderer/files/filesPage";
import { muteNextClick } from "@/renderer/files/selection/muteNextClick";
import { useStore } from "@/renderer/platform/useStore";

type Point = { readonly x: number; readonly y: number };
type RowsToChoose = { readonly view: Pick<FilesView, "getDataSource">; readonly selection: FilesSelection };

/** A hand that trembles draws no frame, and one that is drawn by mistake chooses nothing. */
const shortestPressMs = 50;
const shortestWay = 4;
const shortestFrameMs = 400;
/** Outside the list its rows go by, the faster the farther the pointer is: so often by the whole distance. */
const scrollPaceMs = 50;
/** Beyond the edge of the screen no pointer goes: there its last pixels count as outside. */
const edgeWidth = 24;

const limit = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most));
const span = (from: Point, to: Point): RowPlace => ({
  x: Math.min(from.x, to.x),
  y: Math.min(from.y, to.y),
  width: Math.abs(to.x - from.x),
  height: Math.abs(to.y - from.y),
});
const overlap = (a: RowPlace, b: RowPlace): boolean =>
  a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;

/** Chooses files by a frame that is drawn over them, from empty space on. The browser scrolls, and the frame follows. */
export function useRubberBand({ view, selection }: RowsToChoose, list: () => FileListHandle | null) {
  const store = useStore();
  /** On the screen. */
  const frame = shallowRef<RowPlace>();
  let press = new AbortController();
  const stop = (): void => press.abort();
  onScopeDispose(stop);

  function mayBeginAt({ button, ctrlKey, target }: MouseEvent, row: UIFileItem | undefined): boolean {
    if (button !== 0 || store.state.folder.fileListStatus !== "normal" || !(target instanceof Element)) return false;
    if (!row) return true;
    // Rows are wide: beside their texts there is room to begin. A chosen one is dragged, wherever it is taken.
    const isOnText = target.closest(".is-emit-drag, button") !== null;
    return !isOnText && !ctrlKey && !list()?.getSrcollAreaData().isGrid && !selection.checkFileIsSelected(row);
  }

  function startDraw(event: MouseEvent): void {
    const area = list();
    const container = area?.element;
    if (!area || !container?.contains(event.target as Node) || !mayBeginAt(event, area.fileAt(event))) return;
    const isOnScrollBar = event.clientX >= container.getBoundingClientRect().left + container.clientWidth;
    if (isOnScrollBar) return;
    stop();
    press = new AbortController();
    const { signal } = press;
    const draw = createFrame(area, container, event);
    let startedAt = 0;

    function move(pointer: MouseEvent): void {
      if (pointer.buttons === 0) return stop(); // let go outside the window
      const way = Math.hypot(pointer.clientX - event.clientX, pointer.clientY - event.clientY);
      const isMeant = pointer.timeStamp - event.timeStamp >= shortestPressMs && way >= shortestWay;
      if (startedAt === 0 && isMeant && store.state.folder.fileListStatus === "normal") {
        startedAt = performance.now();
        draw.start(signal);
      }
      if (startedAt > 0) draw.to(pointer);
    }
    function end(): void {
      if (startedAt > 0) {
        if (performance.now() - startedAt < shortestFrameMs) draw.chooseNothing();
        muteNextClick();
      }
      stop();
    }
    window.addEventListener("mousemove", move, { signal });
    window.addEventListener("mouseup", end, { signal });
  }

  function createFrame(area: FileListHandle, container: HTMLElement, press: MouseEvent) {
    const box = container.getBoundingClientRect();
    const inView = (y: number): number => limit(y, 0, container.clientHeight);
    /** In the list as a whole. */
    const placeOf = ({ clientX, clientY }: MouseEvent): Point => ({
      x: limit(clientX - box.left, 0, container.clientWidth),
      y: inView(clientY - box.top) + container.scrollTop,
    });
    const from = placeOf(press);
    const kept = press.shiftKey || press.metaKey || press.ctrlKey ? selection.getSelectedFileList() : [];
    const choose = (hits: readonly UIFileItem[]): void => selection.selectFilesSimple([...new Set([...kept, ...hits])]);
    let pointer = press;

    function draw(): void {
      const drawn = span(from, placeOf(pointer));
      const top = inView(drawn.y - container.scrollTop);
      const height = inView(drawn.y + drawn.height - container.scrollTop) - top;
      frame.value = { ...drawn, x: box.left + drawn.x, y: box.top + top, height };
      choose(view.getDataSource().fileList.filter((_file, index) => overlap(area.placeOf(index), drawn)));
    }

    return {
      start(signal: AbortSignal): void {
        store.commit("folder_updateFileListStatus", { status: "select" });
        container.addEventListener("scroll", draw, { signal });
        let last = performance.now();
        let next = requestAnimationFrame(function goOn(now) {
          const beyond = pointer.clientY - limit(pointer.clientY, box.top, Math.min(box.bottom, innerHeight - edgeWidth));
          if (beyond !== 0) container.scrollTop += (beyond * (now - last)) / scrollPaceMs;
          last = now;
          next = requestAnimationFrame(goOn);
        });
        signal.addEventListener("abort", () => {
          cancelAnimationFrame(next);
          frame.value = undefined;
          store.commit("folder_updateFileListStatus", { status: "normal" });
        });
      },
      to(event: MouseEvent): void {
        pointer = event;
        draw();
      },
      chooseNothing: () => choose([]),
    };
  }

  return { frame, startDraw };
}
