const comparison = / (IN|LIKE|BETWEEN|=|!=|>=|<=|>|<) .*/s;

/** One key for statements that differ only in the values that their first condition compares with. */
export function normalizeSql(sql: string): string {
  const [head, condition, ...rest] = sql.split("WHERE");
  if (condition === undefined) return sql;
  const [compared = "", ...order] = condition.split("ORDER BY");
  const terms = compared.split("AND").map((term) => term.replace(/[(|)]/, "").replace(comparison, " $1 ? "));
  return [head, [terms.join("AND"), ...order].join("ORDER BY"), ...rest].join("WHERE");
}
