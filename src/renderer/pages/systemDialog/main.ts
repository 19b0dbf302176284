import { createApp } from "vue";
import { createDialogShell } from "@/renderer/pages/systemDialog/dialogShell";
import SystemDialog from "@/renderer/pages/systemDialog/SystemDialog.vue";

// Stands on nothing but the bridge: it has to show errors while the local service and the shared state are still missing.
const shell = createDialogShell(window.desktop);
const question = await shell.question();
document.title = question.title;
createApp(SystemDialog, { shell, question }).mount("#app");
