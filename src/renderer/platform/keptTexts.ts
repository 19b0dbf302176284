// Texts that were written and not sent yet. Local storage reaches the disk up to a minute late: what came in between would be
// gone with the browser's process. This store has every text as soon as it is written.

const database = "keptTexts";
const table = "texts";

let opened: Promise<IDBDatabase> | undefined;

function open(): Promise<IDBDatabase> {
  opened ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(database, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(table);
    request.onsuccess = () => {
      const store = request.result;
      store.onclose = () => (opened = undefined);
      store.onversionchange = () => store.close();
      resolve(store);
    };
    request.onerror = () => reject(request.error);
  }).catch((error: unknown) => {
    opened = undefined; // the next one tries again
    throw error;
  });
  return opened;
}

/** Resolved when the change is on its way to the disk, not before. */
async function run<Answer>(mode: IDBTransactionMode, act: (texts: IDBObjectStore) => IDBRequest<Answer>): Promise<Answer> {
  const transaction = (await open()).transaction(table, mode, { durability: "strict" });
  return new Promise((resolve, reject) => {
    const request = act(transaction.objectStore(table));
    transaction.commit(); // also when the page ends before the answer comes
    transaction.oncomplete = () => resolve(request.result);
    transaction.onabort = () => reject(transaction.error);
  });
}

/** By a key that names the member and what the text belongs to. */
export const keptTexts = {
  read: (key: string): Promise<string | undefined> => run("readonly", (texts) => texts.get(key)),
  write: async (key: string, text: string): Promise<void> => {
    await run("readwrite", (texts) => texts.put(text, key));
  },
  remove: (key: string): Promise<void> => run("readwrite", (texts) => texts.delete(key)),
};
