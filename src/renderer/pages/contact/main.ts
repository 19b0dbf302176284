/*
 * Mounts the contact window on `#app` as soon as `startPage` has resolved.
 */
import { h } from "vue";
import ContactWindow from "@/renderer/pages/contact/ContactWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(() => h(ContactWindow, { page: "contact.html" }))).app.mount("#app");
