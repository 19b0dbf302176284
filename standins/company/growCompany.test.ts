/*
 * Grows whole companies and checks them in two ways. The first test reduces them to plain data and
 * compares equal and different seeds; the second looks through all spaces of one company for the
 * extremes and odd names that clients have to handle.
 */
import { expect, test } from "vitest";
import { SpaceType } from "@/common/wire/spaces";
import { growCompany } from "./growCompany";
import { firstDayS, lastDayS } from "./words";

test("the same seed grows the same company, another seed another one", () => {
  // `map` also passes an index and the array, which `growCompany` ignores. Spaces are compared for
  // the first 20 members only.
  const [one, again, other] = ["a", "a", "b"].map(growCompany).map((company) => ({
    id: company.id,
    members: company.members,
    departments: company.departments,
    spaces: company.members.slice(0, 20).map((member) =>
      company.spacesOf(member).map(({ id, name, grants, pinnedAtS, mutedBy, entries }) => {
        // The folder is given by its id, so the comparison does not follow entries up and down the
        // tree.
        const files = [...entries.values()].map((entry) => ({
          id: entry.id,
          at: entry.place.id,
          marks: entry.marks,
          ...entry.facts,
        }));
        return { id, name, grants, pinnedAtS, mutedBy, files };
      }),
    ),
  }));
  expect(again).toEqual(one);
  expect(other?.id).not.toBe(one?.id);
  expect(other?.members[0]).not.toEqual(one?.members[0]);
});

test("the company has what a client must cope with", () => {
  const company = growCompany("sample");
  // A space comes up once for each of its members. Without the set its entries would be counted
  // repeatedly and their ids would not look unique.
  const spaces = [...new Set(company.members.flatMap((member) => company.spacesOf(member)))];
  const entries = spaces.flatMap((space) => [...space.entries.values()]);
  const files = entries.filter((entry) => !entry.isFolder).map(({ facts }) => facts);
  const names = files.map((file) => file.name);

  const ids = [company.id, ...company.members.map(({ vid }) => vid), ...company.departments.map(({ id }) => id)];
  // Above 2^53 a JavaScript number can no longer hold every integer, so a client that reads ids as
  // numbers is found out; below 2^63 they fit a signed 64-bit integer.
  expect(ids.every((id) => id > 2n ** 53n && id < 2n ** 63n)).toBe(true);
  expect(new Set(ids).size).toBe(ids.length);
  expect(new Set(entries.map(({ id }) => id)).size).toBe(entries.length);
  expect(new Set(spaces.map(({ type }) => type))).toEqual(new Set(Object.values(SpaceType).filter((type) => type !== 0)));
  expect(company.members.some(({ departmentIds }) => departmentIds.length > 1)).toBe(true);
  expect(files.length).toBeGreaterThan(2_000);
  for (const piece of [" ", '"', "'", "#", "%"])
    expect(
      names.some((name) => name.includes(piece)),
      piece,
    ).toBe(true);
  expect(Math.max(...names.map((name) => name.length))).toBe(200);
  const sizes = files.map(({ sizeBytes }) => sizeBytes);
  // Exact bounds: at least one empty file, and a largest one of 5,368,709,120 bytes.
  expect([Math.min(...sizes), Math.max(...sizes)]).toEqual([0, 5 * 1024 ** 3]);
  const dates = entries.flatMap(({ facts: { createdAtS, changedAtS } }) => [createdAtS, changedAtS]);
  expect(Math.min(...dates)).toBeGreaterThanOrEqual(firstDayS);
  expect(Math.max(...dates)).toBeLessThanOrEqual(lastDayS);
});
