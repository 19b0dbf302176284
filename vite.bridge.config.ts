import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";
import { alias } from "./vite.alias.ts";

/** The script that the desktop layer places before every page's own: one text, read by the shell at its start. */
export default defineConfig({
  logLevel: "warn",
  resolve: { alias },
  publicDir: false,
  build: {
    target: "chrome120",
    outDir: "dist/node",
    emptyOutDir: false, // the programs lie there already
    lib: {
      entry: fileURLToPath(new URL("src/desktop/page/bridge.ts", import.meta.url)),
      formats: ["iife"],
      name: "pageBridge",
      fileName: () => "pageBridge.js",
    },
  },
});
