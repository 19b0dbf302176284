type SortRecord = Record<string, unknown>;
/** "asc" is ascending, everything else descending. */
type SortOrder = Readonly<Record<string, string>>;

/** The server sends them as texts. */
const orderFields: ReadonlySet<string> = new Set(["partymember_order", "disp_order"]);

export const SortUtils = {
  /** By the fields of `order`, else by all of `a`. Order fields stay in both records as the numbers that they are read as. */
  SortByProps(a: object, b: object, order?: SortOrder): number {
    const [one, other] = [a as SortRecord, b as SortRecord];
    for (const key of Object.keys(order ?? a)) {
      if (orderFields.has(key)) for (const record of [one, other]) record[key] = Number.parseInt(String(record[key]), 10);
      if (one[key] === other[key]) continue;
      const isAscending = (order?.[key] ?? "asc") === "asc";
      return isGreater(one[key], other[key]) === isAscending ? 1 : -1;
    }
    return 0;
  },
};

/** Values that can't be compared count as smaller, whichever comes first. */
function isGreater(a: unknown, b: unknown): boolean {
  return typeof a === typeof b && (a as string) > (b as string);
}
