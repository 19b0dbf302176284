/*
 * Catches the lines of the page logger and of the common one in a sink and compares them whole,
 * heads included.
 */
import { expect, test, vi } from "vitest";
import { Logger as CommonLogger, setLogSink, type LogLine } from "@/common/logsink";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";
import { Logger } from "@/renderer/platform/Logger";

test("lines of a page name their kind of process and of module", () => {
  // The page logger reads the process id from window.desktop while building its head, so this has
  // to stand before it writes.
  vi.stubGlobal("desktop", createFakeBridge({ facts: { processId: 42 } }));
  const lines: LogLine[] = [];
  setLogSink((line) => void lines.push(line), 42);
  new Logger("renderer/App").warn("spaces", { list: [1, 2, 3] });
  new CommonLogger("common/app").info("shared");
  // Two of the three list items are written; the mark 1/3 stands for the one left out.
  expect(lines).toEqual([
    {
      level: "warn",
      msg: [
        expect.stringMatching(/^<Vaultry\[[\d.]+\] renderer 42> $/),
        "[renderer/App]:",
        "spaces",
        "{list:[1,2,'[!!skiplog:1/3...]']}",
      ],
    },
    { level: "info", msg: [expect.stringMatching(/^<Vaultry\[.+\]-\[[\d.]+\] render 42> $/), "[common/app]:", "shared"] },
  ]);
});
