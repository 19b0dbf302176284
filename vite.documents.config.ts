import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";
import { alias } from "./vite.alias.ts";

const here = (path: string): string => fileURLToPath(new URL(path, import.meta.url));
const page = (name: string): string => here(`standins/documents/page/${name}.html`);

/** The pages of the documents service that the stand-ins serve: strangers to the program, whose pages are built elsewhere. */
export default defineConfig({
  root: here("standins/documents/page"),
  base: "/cgi-bin/doc/",
  logLevel: "warn",
  resolve: { alias },
  publicDir: false,
  build: {
    target: "chrome120",
    outDir: here("dist/documents"),
    emptyOutDir: true,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: ["document", "form"].map(page),
      output: {
        hashCharacters: "hex",
        entryFileNames: "static/[name].[hash].js",
        chunkFileNames: "static/[name].[hash].js",
        assetFileNames: "static/[name].[hash][extname]",
      },
    },
  },
});
