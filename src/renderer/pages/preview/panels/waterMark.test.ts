/*
 * Checks which name and digits end up in the watermark, and unpacks the finished picture address
 * again to see that its text has come through unchanged.
 */
import { expect, test } from "vitest";
import { createSvg, waterMarkText } from "@/renderer/pages/preview/panels/waterMark";

test("the mark names who looks", () => {
  const texts = [
    ["王芳", "13800001234"],
    ["王芳", "12"],
    ["", ""],
    ["", undefined],
    ["王芳", undefined],
  ].map(([name, phone]) => waterMarkText(name, phone, "Nimbra"));
  expect(texts).toEqual(["王芳1234", "王芳12", "", "Nimbra", "王芳"]);
});

test("a Chinese name, and one that looks like markup, is drawn as it is", () => {
  const [type, data = ""] = createSvg("王 <b>&amp;").split(",");
  expect(type).toBe("data:image/svg+xml;base64");
  // atob gives one character per byte, so the bytes must be decoded as UTF-8 before a Chinese sign
  // is whole again.
  const text = new TextDecoder().decode(Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0)));
  const svg = new DOMParser().parseFromString(text, "image/svg+xml");
  expect([...svg.querySelectorAll("text")].map((line) => line.textContent)).toEqual(["王 <b>&amp;", "王 <b>&amp;"]);
});
