/*
 * Mounts a small page and checks that signs which turn the writing direction are replaced by a
 * visible mark wherever text is drawn, at first and after a change, while the value of a field
 * keeps them.
 */
import { expect, test } from "vitest";
import { h, nextTick, shallowRef } from "vue";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { openTestPage } from "@/renderer/testPage.fixture";

const turned = (name: string): string => `${name}\u202egpj.exe`;
const marked = (name: string): string => `${name}\ufffdgpj.exe`;

test("a program that passes for a picture shows the sign by which it does, in rows, tips and questions; its name stays", async () => {
  const name = shallowRef(turned("a"));
  const { app, root } = await openTestPage(
    {
      // Covers a tip with a lone text, a text beside another element, and a field.
      render: () => [
        h("p", { title: name.value }, name.value),
        h("div", [name.value, h("i")]),
        h("input", { value: name.value }),
      ],
    },
    {},
  );
  const drawn = () => [
    root.querySelector("p")?.title,
    root.querySelector("p")?.textContent,
    root.querySelector("div")?.textContent,
  ];
  expect(drawn()).toEqual(Array(3).fill(marked("a")));
  name.value = turned("b");
  // Vue has to draw the new name before the observer can see and mark it.
  await nextTick();
  await nextTick();
  expect(drawn()).toEqual(Array(3).fill(marked("b")));
  expect(root.querySelector("input")?.value).toBe(turned("b"));

  void overlaysOf(app).messages.confirm({ message: turned("c") });
  await expect.poll(() => document.body.textContent).toContain(marked("c"));
});
