/** Whether a version of three or four numbers is the wanted one or a later one. */
export function isVersionFrom(wanted: string, version: string | undefined): boolean {
  if (!version) return false;
  const [least, given] = [wanted, version].map((text) => text.split(".").map(Number)) as [number[], number[]];
  for (let place = 0; place < Math.max(least.length, given.length); place++) {
    const difference = (given[place] ?? 0) - (least[place] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return true;
}
