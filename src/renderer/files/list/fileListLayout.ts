import type { FileListViewType, RowPlace } from "@/renderer/files/list/FileListProps";

/** Where the rows or tiles of a list stand; all lengths in pixels. */
type FileListLayout = {
  readonly columns: number;
  /** From the top of one line to that of the next. */
  readonly lineHeight: number;
  readonly itemWidth: number;
  readonly itemHeight: number;
  /** From the left edge of one tile to that of the next. */
  readonly columnWidth: number;
  readonly top: number;
  readonly left: number;
};

const rowHeight = 40;
const searchRowHeight = 60;
const rowMargin = 12;
const tile = { width: 90, height: 132, gap: 10, top: 6, margin: 24 };

export const getValidTypeOrDefault = (viewType: string | undefined): FileListViewType => (viewType === "grid" ? "grid" : "list");

export function fileListLayout(viewType: FileListViewType, width: number, isSearch: boolean): FileListLayout {
  if (viewType === "list") {
    const height = isSearch ? searchRowHeight : rowHeight;
    const itemWidth = Math.max(width - 2 * rowMargin, 0);
    return { columns: 1, lineHeight: height, itemWidth, itemHeight: height, columnWidth: itemWidth, top: 0, left: rowMargin };
  }
  // The tiles spread from margin to margin, so that both edges of the page are straight.
  const room = width - 2 * tile.margin;
  const columns = Math.max(Math.floor((room + tile.gap) / (tile.width + tile.gap)), 1);
  return {
    columns,
    lineHeight: tile.height + tile.gap,
    itemWidth: tile.width,
    itemHeight: tile.height,
    columnWidth: columns > 1 ? (room - tile.width) / (columns - 1) : tile.width,
    top: tile.top,
    left: tile.margin,
  };
}

export const placeInLayout = (layout: FileListLayout, index: number): RowPlace => ({
  x: layout.left + (index % layout.columns) * layout.columnWidth,
  y: layout.top + Math.floor(index / layout.columns) * layout.lineHeight,
  width: layout.itemWidth,
  height: layout.itemHeight,
});

/** How many rows begin above that height. */
export const rowsDownTo = ({ lineHeight, columns }: FileListLayout, bottom: number): number =>
  Math.ceil(bottom / lineHeight) * columns;

const listPageSize = 150;

/** How many rows are read at a time: of tiles three screens full. */
export function pageSizeOf(viewType: FileListViewType, width: number, height: number): number {
  if (viewType === "list") return listPageSize;
  const room = (tile.width + tile.gap) * (tile.height + tile.gap);
  return Math.max(Math.ceil((width * height * 3) / room), 1);
}
