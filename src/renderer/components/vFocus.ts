import type { ObjectDirective } from "vue";

/** `v-focus` puts the keyboard there as soon as the element stands, `v-focus="isWanted"` each time that turns true. */
export const vFocus: ObjectDirective<HTMLElement, boolean | undefined> = {
  mounted(element, { value = true }) {
    if (value) element.focus();
  },
  updated(element, { value = true, oldValue }) {
    if (value && oldValue === false) element.focus();
  },
};
