import { h } from "vue";
import ContactWindow from "@/renderer/pages/contact/ContactWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(() => h(ContactWindow, { page: "contactAdmin.html" }))).app.mount("#app");
