/*
 * Runs the emitter on a fake bridge and follows one bare name through listening, telling, keeping
 * and leaving off.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { AdEventEmitter } from "@/renderer/platform/AdEventEmitter";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";

beforeEach(() => void vi.stubGlobal("desktop", createFakeBridge()));

test("a bare name is told to both faces, and each keeps the last word as it was said", () => {
  const events = new AdEventEmitter();
  const heard: string[] = [];
  const both = (): void => void heard.push("both");
  events.on("banner_open", both);
  events.on("nimbra-banner_open", () => heard.push("drive"));
  const payload = { id: 1 };
  events.emit("banner_open", payload);
  payload.id = 2;
  // `both` sits under two prefixed names and so hears twice, the other handler once.
  expect(heard.toSorted()).toEqual(["both", "both", "drive"]);
  expect(["nimbra-banner_open", "lettrio-banner_open", "banner_open"].map((name) => events.getStoreState(name))).toEqual([
    { id: 1 },
    { id: 1 },
    undefined,
  ]);
  // Takes the handler from both names; otherwise the next telling would make four entries.
  events.off("banner_open", both);
  events.emit("lettrio-banner_open");
  expect(heard).toHaveLength(3);
});
