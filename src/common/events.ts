import type { Undo } from "@/common/cleanup";

type Handler = (...args: never[]) => unknown;

/**
 * An emitter that runs in every process kind. `on` answers its own undo.
 * A handler that throws does not keep the event from the others: its error is rethrown after the last one has run.
 */
export class Events<Table extends { [K in keyof Table]: Handler }> {
  private readonly handlers = new Map<keyof Table, Handler[]>();

  on<K extends keyof Table>(name: K, handler: Table[K]): Undo {
    this.handlers.set(name, [...(this.handlers.get(name) ?? []), handler]);
    return () => this.off(name, handler);
  }

  /** The same, before all that listen already. */
  prependListener<K extends keyof Table>(name: K, handler: Table[K]): Undo {
    this.handlers.set(name, [handler, ...(this.handlers.get(name) ?? [])]);
    return () => this.off(name, handler);
  }

  once<K extends keyof Table>(name: K, handler: Table[K]): Undo {
    const undo = this.on(name, ((...args: Parameters<Table[K]>) => {
      undo();
      return handler(...args);
    }) as Table[K]);
    return undo;
  }

  off<K extends keyof Table>(name: K, handler: Table[K]): void {
    const rest = [...(this.handlers.get(name) ?? [])];
    const at = rest.indexOf(handler);
    if (at < 0) return;
    rest.splice(at, 1);
    this.handlers.set(name, rest);
  }

  emit<K extends keyof Table>(name: K, ...args: Parameters<Table[K]>): void {
    const failures: unknown[] = [];
    for (const handler of this.handlers.get(name) ?? []) {
      try {
        handler(...args);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, `handlers of "${String(name)}" failed`);
  }

  /** For events whose sender waits, such as "before quit": one handler after the other, in the order they came. */
  async emitInOrder<K extends keyof Table>(name: K, ...args: Parameters<Table[K]>): Promise<void> {
    for (const handler of this.handlers.get(name) ?? []) await handler(...args);
  }
}
