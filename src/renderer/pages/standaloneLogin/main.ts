/*
 * Mounts a bare router view whose login routes depend on the awaited stand-alone check.
 */
import { RouterView } from "vue-router";
import { createLoginRouter } from "@/renderer/pages/login/router";
import { startPage } from "@/renderer/startPage";

const { app, platform } = await startPage(RouterView);
app.use(createLoginRouter(await platform.standAlone.checkIsStandalongLogin())).mount("#app");
