import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import DocumentPage from "@/renderer/pages/document/DocumentPage.vue";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
(await startPage(DocumentPage)).app.mount("#app");
