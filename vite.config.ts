import { existsSync, readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";
import { alias } from "./vite.alias.ts";
import { pageChunks } from "./vite.pageChunks.ts";

const pages = fileURLToPath(new URL("src/renderer/pages", import.meta.url));

/** One HTML file a window page, named as the shell asks for it: pages/<name>/<name>.html. */
const pageFiles = readdirSync(pages)
  .map((name) => [name, `${pages}/${name}/${name}.html`] as const)
  .filter(([, file]) => existsSync(file));

export default defineConfig(({ mode }) => {
  // The gallery is for developers, by `npm run gallery`, and stands alone.
  const input = Object.fromEntries(pageFiles.filter(([name]) => (name === "gallery") === (mode === "gallery")));
  return {
    define: { __VUE_OPTIONS_API__: "false" }, // no component here is written that way
    root: "src/renderer",
    publicDir: "static",
    logLevel: "warn",
    resolve: { alias },
    plugins: [vue(), pageChunks(input)],
    build: {
      target: "chrome120",
      sourcemap: true,
      outDir: fileURLToPath(new URL("dist/pages", import.meta.url)),
      emptyOutDir: true,
      modulePreload: { polyfill: false }, // the browser is our own
      rolldownOptions: { input },
    },
  };
});
