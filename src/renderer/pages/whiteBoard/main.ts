import WhiteBoardEditor from "@/renderer/pages/whiteBoard/WhiteBoardEditor.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(WhiteBoardEditor)).app.mount("#app");
