import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";
import { alias } from "./vite.alias.ts";

/** The script that runs in online documents before their own: one text, which the page around them hands over. */
export default defineConfig({
  logLevel: "warn",
  resolve: { alias },
  publicDir: false,
  build: {
    target: "chrome120",
    outDir: "dist/pages",
    emptyOutDir: false, // the pages lie there already
    lib: {
      entry: fileURLToPath(new URL("src/renderer/pages/document/start/startScript.ts", import.meta.url)),
      formats: ["iife"],
      name: "documentStart",
      fileName: () => "pages/document/document.js",
    },
  },
});
