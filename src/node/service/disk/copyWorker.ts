/** Copies files in a thread of its own. */
import { parentPort } from "node:worker_threads";
import { copyToNew } from "@/node/service/disk/copyToNew";
import type { CopyOrder, CopyReply } from "@/node/service/disk/CopyThread";

const port = parentPort!;

// Copies overlap and may end in another order, so each reply carries its id. Errors lose their
// code when posted, hence the plain object.
port.on("message", ({ id, from, to }: CopyOrder) => {
  copyToNew(from, to).then(
    (state) => port.postMessage({ id, state } satisfies CopyReply),
    ({ message, code }: NodeJS.ErrnoException) => port.postMessage({ id, failure: { message, code } } satisfies CopyReply),
  );
});
