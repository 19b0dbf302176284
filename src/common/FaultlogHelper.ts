/** The exception-reporting client of one kind of process. */
export type FaultReporter = {
  captureMessage(text: string): void;
  captureException(error: unknown): void;
  addBreadcrumb(text: string): void;
};

let reporter: FaultReporter | undefined;

/** Reports failures that a developer should hear of. Nobody waits for a report, and a failed one changes nothing for its caller. */
export const FaultlogHelper = {
  /** Before that, reports are dropped. */
  setReporter(next: FaultReporter): void {
    reporter = next;
  },

  captureMessage(text: string): void {
    reporter?.captureMessage(text);
  },

  captureException(error: unknown): void {
    reporter?.captureException(error);
  },

  addBreadcrumb(text: string): void {
    reporter?.addBreadcrumb(text);
  },
};
