import type { HtmlTagDescriptor, Plugin } from "vite";

/** What loads other parts. In a file of its own it keeps no page waiting for theirs. */
const loader = "vite/preload-helper";

/** They say a few words, and have to be there at once. */
const smallPages: ReadonlySet<string> = new Set([
  "blank",
  "crashed",
  "errorTips",
  "login",
  "online_kick",
  "systemDialog",
  "unreachable",
  "webview",
]);

/**
 * Of the main window's modules, those that small windows need too make one file, those that larger windows need, or any window
 * later, two more, and the rest another. Left alone, the build makes a file of every handful of modules that some pages share,
 * and a window waits for dozens of them. The rest opens the main window wherever it is loaded: no other page may need anything of it.
 *
 * The main window's first module waits for the first picture before it asks for them: the browser fetches them meanwhile.
 */
export function pageChunks(pages: Readonly<Record<string, string>>): Plugin {
  const mainWindow = new Set<string>();
  const smallWindows = new Set<string>();
  const largeWindows = new Set<string>();
  const laterParts = new Set<string>();
  return {
    name: "page-chunks",
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            codeSplitting: {
              groups: [
                { name: "base", test: /\/styles\/base\.css$/, priority: 5 },
                { name: "loader", test: (id) => id.includes(loader), priority: 4 },
                { name: "shared", test: (id) => mainWindow.has(id) && smallWindows.has(id), priority: 3 },
                { name: "windows", test: (id) => mainWindow.has(id) && largeWindows.has(id), priority: 2 },
                { name: "later", test: (id) => mainWindow.has(id) && laterParts.has(id), priority: 1 },
                { name: "main", test: (id) => mainWindow.has(id) },
              ],
            },
          },
        },
      },
    }),
    buildEnd() {
      const follow = (id: string, reached: Set<string>, alsoLater = false): void => {
        if (reached.has(id)) return;
        reached.add(id);
        const { importedIds = [], dynamicallyImportedIds = [] } = this.getModuleInfo(id) ?? {};
        for (const imported of alsoLater ? [...importedIds, ...dynamicallyImportedIds] : importedIds)
          follow(imported, reached, alsoLater);
      };
      for (const modules of [mainWindow, smallWindows, largeWindows, laterParts]) modules.clear();
      for (const [name, entry] of Object.entries(pages)) {
        if (name !== "index") {
          follow(entry, smallPages.has(name) ? smallWindows : largeWindows);
          follow(entry, laterParts, true);
        } else
          for (const first of this.getModuleInfo(entry)?.importedIds ?? [])
            for (const later of this.getModuleInfo(first)?.dynamicallyImportedIds ?? []) follow(later, mainWindow);
      }
    },
    transformIndexHtml: {
      order: "post",
      handler(given, { path, bundle, chunk }) {
        const html = putBaseFirst(given);
        if (!path.endsWith("/index/index.html") || !bundle || !chunk) return html;
        const scripts = new Set<string>(chunk.imports);
        const styles = new Set<string>();
        const follow = (file: string): void => {
          const reached = bundle[file];
          if (reached?.type !== "chunk" || scripts.has(file)) return;
          scripts.add(file);
          reached.imports.forEach(follow);
          for (const style of reached.viteMetadata?.importedCss ?? []) styles.add(style); // what others build on comes first
        };
        chunk.dynamicImports.forEach(follow);
        const link = (rel: string, file: string): HtmlTagDescriptor => ({
          tag: "link",
          injectTo: "head",
          attrs: { rel, crossorigin: true, href: `/${file}` },
        });
        const tags = [
          ...[...scripts].filter((file) => !chunk.imports.includes(file)).map((file) => link("modulepreload", file)),
          ...[...styles].map((file) => link("stylesheet", file)), // the first picture needs them, too
        ];
        return { html, tags };
      },
    },
  };
}

/** The ground comes before what stands on it: of two rules with equal claims the later one counts. */
function putBaseFirst(html: string): string {
  const base = /^ *<link rel="stylesheet"[^>]*\/base-[^>]*>\n/m.exec(html)?.[0] ?? "";
  return html.replace(base, "").replace(/^ *<link rel="stylesheet"/m, (first) => base + first);
}
