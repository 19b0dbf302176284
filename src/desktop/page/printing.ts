declare global {
  interface Window {
    /** Of the frames of strangers. Whoever calls it loses the right to print once. */
    readonly takePrint?: () => boolean;
  }
}

/** Pages prepare for paper before they print, and large documents take their time. */
const freshMs = 60_000;
/** As long as the browser itself counts a page as clicked. */
const activeMs = 5_000;

/**
 * A stranger's dialog covers our window, so its page prints once for each time that the user acts in it. Runs in every frame before
 * anybody else, also in one that a script has just made. It calls nothing that the page could have bent since.
 */
export function printAfterActs(): void {
  if (window.takePrint) return; // a frame's first page may take over the window of the empty one before it
  const takePrint = parent === top ? countActs() : findParentsRight();
  const print = window.print.bind(window);
  const { apply } = Reflect;
  const toLowerCase = Reflect.get(String.prototype, "toLowerCase") as () => string;
  const execCommand = Reflect.get(Document.prototype, "execCommand") as (...command: unknown[]) => boolean;
  Object.defineProperty(window, "takePrint", { value: takePrint });
  Object.defineProperty(window, "print", {
    value: () => {
      if (takePrint()) print();
    },
  });
  Object.defineProperty(Document.prototype, "execCommand", {
    value(this: Document, command: unknown, showsDialog?: boolean, value?: string) {
      const name = `${command as string}`;
      if (apply(toLowerCase, name, []) === "print" && !takePrint()) return false;
      return apply(execCommand, this, [name, showsDialog, value]);
    },
  });
}

function countActs(): () => boolean {
  const now = performance.now.bind(performance);
  // Tells of acts in frames within the page, too, and when the page has written itself anew and dropped all who listen.
  const isActive = Object.getOwnPropertyDescriptor(UserActivation.prototype, "isActive")!.get!.bind(navigator.userActivation);
  let actedAtMs = -Infinity;
  let takenAtMs = -Infinity;
  const onAct = (event: Event): void => {
    if (event.isTrusted) actedAtMs = now();
  };
  for (const name of ["pointerdown", "keydown"]) addEventListener(name, onAct, true);
  return () => {
    const atMs = now();
    const mayPrint = atMs - actedAtMs < freshMs || (isActive() === true && atMs - takenAtMs > activeMs);
    if (mayPrint) {
      actedAtMs = -Infinity;
      takenAtMs = atMs;
    }
    return mayPrint;
  };
}

/** Many pages print a frame that they have made for that. */
function findParentsRight(): () => boolean {
  try {
    return parent.takePrint ?? (() => false);
  } catch {
    return () => false; // another origin's
  }
}
