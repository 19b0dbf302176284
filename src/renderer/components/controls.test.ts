import { mount } from "@vue/test-utils";
import { expect, test } from "vitest";
import { h, nextTick } from "vue";
import NBAvatar from "@/renderer/components/NBAvatar.vue";
import NBButton from "@/renderer/components/NBButton.vue";
import NBCheckBox from "@/renderer/components/NBCheckBox.vue";
import NBField from "@/renderer/components/NBField.vue";
import NBInput from "@/renderer/components/NBInput.vue";
import NBRadio from "@/renderer/components/NBRadio.vue";

test("a checkbox reports in turn, though its owner lets it stand", async () => {
  const box = mount(NBCheckBox, { props: { checked: false } });
  for (const _ of [1, 2, 3]) await box.trigger("click");
  await box.setProps({ indeterminate: true });
  await box.trigger("click");
  expect(box.emitted("change")?.map(([isChecked]) => isChecked)).toEqual([true, false, true, false]);
  await box.setProps({ disabled: true, indeterminate: false });
  await box.trigger("click");
  expect(box.emitted("change")).toHaveLength(4);
  expect(box.attributes("aria-checked")).toBe("false");
});

test("a radio whose owner refuses the choice stays as it was", async () => {
  const radio = mount(NBRadio, { props: { modelValue: "a", label: "b", "onUpdate:modelValue": () => {} } });
  const field = radio.find("input");
  await field.setValue(true);
  await nextTick();
  expect(radio.emitted("input")).toEqual([["b"]]);
  expect(radio.emitted("change")).toEqual([["a"]]);
  expect(field.element.checked).toBe(false);
});

test("Enter and Esc of an input method are no answer; what else the owner listens to reaches the field", async () => {
  let pasted = 0;
  const input = mount(NBInput, { props: { modelValue: "中" }, attrs: { maxlength: 5, onPaste: () => pasted++ } });
  const field = input.find("input");
  await field.trigger("keydown", { key: "Enter", isComposing: true });
  await field.trigger("keydown", { key: "Enter" });
  await field.trigger("keydown", { key: "Escape" });
  await field.trigger("paste");
  await field.setValue("中文");
  expect(input.emitted("handleKeyupEnter")).toHaveLength(1);
  expect(input.emitted("handleKeydownEsc")).toHaveLength(1);
  expect(input.emitted("input")).toEqual([["中文"]]);
  expect([pasted, field.attributes("maxlength")]).toEqual([1, "5"]);
});

test("a button at work keeps the keyboard and takes no click", async () => {
  const button = mount(NBButton, { props: { busy: true } });
  await button.trigger("click");
  expect([button.emitted("click"), button.attributes("disabled")]).toEqual([undefined, undefined]);
  await button.setProps({ busy: false });
  await button.trigger("click");
  expect(button.emitted("click")).toHaveLength(1);
});

test("the label of a field names its control, not the one beside it that has a name of its own, and a fault is told of both", async () => {
  const controls = () => [h(NBInput, { "aria-label": "国家码" }), h(NBInput)];
  const field = mount(NBField, { props: { label: "手机", error: "号码不对" }, slots: { default: controls } });
  const [code, phone] = field.findAll("input");
  expect([code?.attributes("id"), phone?.attributes("id")]).toEqual([undefined, field.find("label").attributes("for")]);
  expect([code, phone].map((control) => control?.attributes("aria-invalid"))).toEqual(["true", "true"]);
  expect(field.find(`#${phone?.attributes("aria-describedby")}`).text()).toBe("号码不对");
  await field.setProps({ error: "" });
  expect(phone?.attributes()).not.toHaveProperty("aria-describedby");
});

test("an avatar whose picture can't be had shows a letter, and tries the next picture", async () => {
  const avatar = mount(NBAvatar, { props: { id: "1", name: "Emily Carter ", url: "/gone.png" } });
  await avatar.find("img").trigger("error");
  expect(avatar.text()).toBe("E");
  await avatar.setProps({ url: "/new.png" });
  expect(avatar.find("img").exists()).toBe(true);
  await avatar.setProps({ url: "https://drive.example/disk/avatar/default.svg" });
  expect(avatar.text()).toBe("E");
});

const names = [
  { name: "陈思远", letter: "远" },
  { name: "Björn Ångström", letter: "B" },
  { name: "Erik Lindqvist (林瑞克)", letter: "E" },
  { name: "欧阳浩然（外包）", letter: "然" },
  { name: "(临时) anna", letter: "A" },
];
test.each(names)("the avatar of $name shows $letter", ({ name, letter }) => {
  expect(mount(NBAvatar, { props: { id: "1", name } }).text()).toBe(letter);
});
