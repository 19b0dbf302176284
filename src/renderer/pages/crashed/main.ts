import Crashed from "@/renderer/pages/crashed/Crashed.vue";
import { startPage } from "@/renderer/startPage";

// Asks the local service for nothing: it may be the reason why another page has crashed.
(await startPage(Crashed)).app.mount("#app");
