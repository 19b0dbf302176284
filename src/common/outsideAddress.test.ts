/*
 * Only web addresses outside our own origin may come through.
 */
import { expect, test } from "vitest";
import { outsideAddress } from "@/common/outsideAddress";

// Parsing lower-cases the host and drops port 80, which unmasks our own origin.
test.each([
  ["https://docs.example/a?b=%2F", "https://docs.example/a?b=%2F"],
  ["javascript:alert(1)", undefined],
  ["data:text/html,x", undefined],
  ["file:///etc/passwd", undefined],
  ["//docs.example", undefined],
  ["HTTP://Nimbra.localhost:80/index.html", undefined],
  [null, undefined],
])("%s leads to %s", (text, want) => expect(outsideAddress(text)).toBe(want));
