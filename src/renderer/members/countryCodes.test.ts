/*
 * Checks the table of calling codes for its size, names and letters, then mounts the select that
 * offers it. The second test needs regions that share a code, since the select's model holds the
 * code alone.
 */
import { mount } from "@vue/test-utils";
import { expect, test } from "vitest";
import { nextTick } from "vue";
import CountryCodeSelect from "@/renderer/members/CountryCodeSelect.vue";
import { countryCodeList, countryCodesIn } from "@/renderer/members/countryCodes";

test("the table has a Chinese name for each of its rows, below the letter that the name begins with", () => {
  expect(countryCodeList).toHaveLength(233);
  expect(countryCodeList[0]).toMatchObject({ name: "阿曼", key: "968", rules: [9], sort: "A", value: "阿曼 +968" });
  expect(countryCodeList.at(-1)?.value).toBe("中国大陆 +86");
  const { compare } = new Intl.Collator("zh-CN-u-co-pinyin");
  // Each letter has a character from the start of its range in pinyin order, and the letters have
  // to ascend for findLast below. Q is left out as the table has no such rows; a name in Q would
  // come out as P.
  const firstOfLetter = Object.entries({
    A: "阿",
    B: "八",
    C: "擦",
    D: "搭",
    E: "俄",
    F: "发",
    G: "嘎",
    H: "哈",
    J: "肌",
  }).concat(
    Object.entries({
      K: "咖",
      L: "拉",
      M: "妈",
      N: "拿",
      P: "趴",
      R: "然",
      S: "撒",
      T: "他",
      W: "挖",
      X: "西",
      Y: "压",
      Z: "匝",
    }),
  );
  const misplaced = countryCodeList.filter(({ name, sort }) => {
    // The last letter whose character does not sort after the name's first one. For 阿曼, 阿 compares
    // as equal and 八 sorts later, which gives A.
    const letter = firstOfLetter.findLast(([, first]) => compare(first, name[0] ?? "") <= 0)?.[0];
    return letter !== sort;
  });
  expect(misplaced.map(({ name }) => name)).toEqual(["秘鲁", "马约特"]); // 秘 is read "bi" here; the other stands where its users know it
  expect(countryCodesIn("en").slice(-1)).toEqual(["China +86"]);
});

test("of several regions with one code the menu marks the one that was picked", async () => {
  const select = mount(CountryCodeSelect, {
    props: { modelValue: "", "onUpdate:modelValue": (code) => select.setProps({ modelValue: code }) },
  });
  expect(select.text()).toBe("+86");
  await select.find("button").trigger("click");
  const find = (text: string) =>
    [...document.querySelectorAll<HTMLElement>("[role=option]")].find((entry) => entry.textContent.includes(text));
  find("加拿大")?.click();
  await nextTick();
  await nextTick();
  expect([select.props("modelValue"), select.text()]).toEqual(["1", "+1"]);
  await select.find("button").trigger("click");
  // The model "1" fits the United States as well, so the mark cannot come from the code alone.
  expect(document.querySelector("[aria-selected=true]")?.textContent).toContain("加拿大 +1");
  select.unmount();
});
