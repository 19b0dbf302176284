import type { Plugin } from "vite";

/**
 * Of the main window's modules, those that small windows need too make one file, and the rest another. Left alone, the build makes
 * a file of every handful of modules that some pages share, and a window waits for dozens of them.
 */
export function pageChunks(pages: Readonly<Record<string, string>>): Plugin {
  const mainWindow = new Set<string>();
  const smallWindows = new Set<string>();
  return {
    name: "page-chunks",
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            codeSplitting: {
              groups: [
                { name: "shared", test: (id) => mainWindow.has(id) && smallWindows.has(id), priority: 1 },
                { name: "main", test: (id) => mainWindow.has(id) },
              ],
            },
          },
        },
      },
    }),
    buildEnd() {
      const follow = (id: string, reached: Set<string>): void => {
        if (reached.has(id)) return;
        reached.add(id);
        for (const imported of this.getModuleInfo(id)?.importedIds ?? []) follow(imported, reached);
      };
      mainWindow.clear();
      smallWindows.clear();
      for (const [name, entry] of Object.entries(pages)) {
        if (name !== "index") follow(entry, smallWindows);
        // The page's first module stays a file of its own: it waits for parts that come later, which must not wait for it.
        else
          for (const first of this.getModuleInfo(entry)?.importedIds ?? []) {
            follow(first, mainWindow);
            if (!first.endsWith(".css")) mainWindow.delete(first);
          }
      }
    },
  };
}
