/*
 * Builds each program and worker that runs in Node into a file of its own in `dist/node`, named by
 * its key in the table of inputs: `service` becomes `service.js`. The names carry no hash, so
 * renaming a key renames the file that others start. Libraries are bundled in, except those listed
 * as external, which must be installed where the programs run. The folder is emptied first, so
 * this build has to run before the one for the page bridge, which adds its script there.
 */
import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";
import { alias } from "./vite.alias.ts";

/**
 * Paths count from the folder of this file, not from the one where the build is started.
 */
const entry = (path: string): string => fileURLToPath(new URL(path, import.meta.url));

/** Every program that Node starts by file name lies in one folder, so that `entryFile` finds it. */
export default defineConfig({
  logLevel: "warn",
  resolve: { alias },
  // Reading a library's files one by one takes longer than all of our own code. These need their files, or are seldom read.
  ssr: {
    noExternal: true,
    external: [
      "@grpc/grpc-js",
      "@grpc/proto-loader",
      "@peculiar/x509",
      "@sentry/node",
      "better-sqlite3-multiple-ciphers",
      "bufferutil",
      "classic-level",
      "fs-xattr",
      "playwright-core",
      "protobufjs",
      "reflect-metadata",
      "utf-8-validate",
    ],
  },
  build: {
    ssr: true,
    target: "node20",
    sourcemap: true,
    outDir: "dist/node",
    emptyOutDir: true,
    rolldownOptions: {
      input: {
        shell: entry("src/main/load.ts"),
        program: entry("src/main/index.ts"),
        service: entry("src/node/server.ts"),
        requestWorker: entry("src/common/node/requestWorker.ts"),
        hash_worker: entry("src/node/service/transfer/blocks/hash_worker.ts"),
        contentWorker: entry("src/node/service/transfer/download/contentWorker.ts"),
        copyWorker: entry("src/node/service/disk/copyWorker.ts"),
        driveWorker: entry("src/node/service/sync/driveWorker.ts"),
        sqliteWorker: entry("packages/nm-db/src/sqliteWorker.ts"),
        md5Script: entry("src/node/service/disk/md5Script.ts"),
        standins: entry("standins/main.ts"),
        standinsStorage: entry("standins/storage/main.ts"),
        start: entry("standins/start.ts"),
        bench: entry("bench/index.ts"),
        crashLoop: entry("tests/crash/crashLoop.ts"),
        syncLoop: entry("tests/sync/syncLoop.ts"),
        benchLogging: entry("bench/loggingChild.ts"),
        benchDrivePeer: entry("bench/drivePeer.ts"),
        benchWindow: entry("bench/furtherWindow.ts"),
        benchManyWindows: entry("bench/manyWindows.ts"),
      },
      output: { entryFileNames: "[name].js", chunkFileNames: "[name].js" },
    },
  },
});
