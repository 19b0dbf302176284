export type RowArea = {
  /** How far the area has been scrolled, and the height of what shows of it; all lengths in pixels. */
  readonly scrollTop: number;
  readonly viewHeight: number;
  /** What scrolls above the list: a banner, a header. */
  readonly offsetTop?: number;
  /** From the top of one line to that of the next. */
  readonly lineHeight: number;
  /** Tiles in a line; 1 in a list. */
  readonly columns?: number;
  readonly rowCount: number;
  /** Lines that are drawn above and below those on view. */
  readonly bufferLines?: number;
};

type VisibleRows = {
  /** The rows to draw: from `start` up to, but without, `end`. */
  readonly start: number;
  readonly end: number;
  /** Where the first of them stands, from the top of the list. */
  readonly top: number;
  /** Of the whole list. */
  readonly height: number;
};

/** Enough for any window until the view has been measured. */
const linesBeforeMeasuring = 10;

/** Which rows of a long list to draw for a scroll position, and where. Always whole lines, or tiles would change their column. */
export function visibleRows({
  scrollTop,
  viewHeight,
  offsetTop = 0,
  lineHeight,
  columns = 1,
  rowCount,
  bufferLines = 10,
}: RowArea): VisibleRows {
  const height = Math.ceil(rowCount / columns) * lineHeight;
  const shownHeight = viewHeight || linesBeforeMeasuring * lineHeight;
  // A list that has become shorter keeps its old scroll position until the browser has noticed.
  const shownFrom = Math.max(Math.min(scrollTop - offsetTop, height - shownHeight), 0);
  const firstLine = Math.max(Math.floor(shownFrom / lineHeight) - bufferLines, 0);
  const endLine = Math.ceil((shownFrom + shownHeight) / lineHeight) + bufferLines;
  return { start: firstLine * columns, end: Math.min(endLine * columns, rowCount), top: firstLine * lineHeight, height };
}
