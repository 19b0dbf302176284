import DocumentPage from "@/renderer/pages/document/DocumentPage.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(DocumentPage)).app.mount("#app");
