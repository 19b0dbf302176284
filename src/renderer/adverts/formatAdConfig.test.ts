/*
 * Feeds lists of notices into formatAdConfig and checks where each one lands, how it can be closed
 * and what it reports. One base notice, a single page for one face, is varied field by field, so
 * each case shows the effect of what it overrides.
 */
import { expect, test } from "vitest";
import type { PopUp } from "@/common/contract/configManager";
import { formatAdConfig } from "@/renderer/adverts/formatAdConfig";

const popUp = (fields: Partial<PopUp>): PopUp => ({
  task_id: "1",
  vid: "5",
  type: 1,
  effect_app: 1,
  close_type: 1,
  effect_time: 0,
  content: ["<p>a</p>"],
  ...fields,
});

test("each kind of notice has its place, and what is none has none", () => {
  // Notices "2" and "3" claim the same place and the later one wins. The last four are dropped: no
  // id, an empty first page, an unknown type and no content.
  const adverts = formatAdConfig(
    [
      popUp({ type: 0, effect_app: 0 }),
      popUp({ type: 1, content: ["a", "b"] }),
      popUp({ type: 2, effect_app: 2 }),
      popUp({ task_id: "2" }),
      popUp({ task_id: "3" }),
      popUp({ task_id: "" }),
      popUp({ content: [""] }),
      popUp({ type: 7 }),
      { ...popUp({}), content: undefined } as unknown as PopUp,
    ],
    {},
  );
  expect(Object.fromEntries(Object.entries(adverts).map(([key, advert]) => [key, [advert.task_id, advert.htmlList]]))).toEqual({
    "nimbra-banner": ["1", undefined],
    "lettrio-banner": ["1", undefined],
    "nimbra-sDialog": ["1", ["a", "b"]],
    "lettrio-sDialog": ["1", ["<p>a</p>"]],
    "nimbra-dialog": ["3", undefined],
  });
});

test("a list changes the notices of the face that asked, and no answer changes none", () => {
  const before = { "nimbra-dialog": { task_id: "0", visible: false }, "nimbra-banner": { task_id: "0" } };
  expect(formatAdConfig(undefined, before)).toBe(before);
  // The notice is for both faces. The asking one takes it, while the other keeps its known notice
  // "0", still hidden.
  const after = formatAdConfig([popUp({ effect_app: 0 })], before, "lettrio");
  expect(after).toMatchObject({
    "nimbra-dialog": { task_id: "0", visible: false },
    "lettrio-dialog": { task_id: "1", visible: true },
  });
  // Only places named by the list are in the result, so the earlier banner is not.
  expect(Object.keys(after)).toHaveLength(2);
});

const leaving = (query: string): string => `<a href="adurladpter://adevent?${query}">x</a>`;
/**
 * With close_type 0 the links decide. In the fourth row the link on the second page hides the
 * sDialog, the very place of that notice, so no mark is added; in the fifth it aims at a banner
 * while the notice is a dialog, so the mark appears.
 */
const exits: Array<[what: string, fields: Partial<PopUp>, showCloseButton: boolean, closeByMask: boolean]> = [
  ["by its mark", { close_type: 1 }, true, false],
  ["by the mask", { close_type: 2 }, false, true],
  ["by both", { close_type: 3 }, true, true],
  ["by a link of its own", { close_type: 0, content: ["a", leaving("eventType=sDialog&amp;visible=0")] }, false, false],
  ["by a mark, as its link closes another one", { close_type: 0, content: [leaving("eventType=banner&close=1")] }, true, false],
  ["by a mark, as nothing else would do", { close_type: 0 }, true, false],
  ["not at all, since it covers nothing", { close_type: 0, type: 0 }, false, false],
];
test.each(exits)("a notice is left %s", (_what, fields, showCloseButton, closeByMask) => {
  // The base notice is for one face only, so the first value is the whole result.
  const [advert] = Object.values(formatAdConfig([popUp(fields)], {}));
  expect(advert).toMatchObject({ showCloseButton, closeByMask });
});

test("what a notice says of itself goes into the reports", () => {
  const [advert] = Object.values(formatAdConfig([popUp({ content: ['<b id="report_extra2"> spring </b>'] })], {}));
  expect(advert?.reportData).toEqual({ extra2: "spring", extra3: "" });
});
