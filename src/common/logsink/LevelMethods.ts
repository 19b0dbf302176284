export type LevelName = "all" | "trace" | "debug" | "info" | "warn" | "error" | "fatal" | "mark" | "off";

type Write = (...values: readonly unknown[]) => void;

/** One method a level. They can be handed on by themselves. */
export abstract class LevelMethods {
  readonly all: Write = (...values) => this.write("all", values);
  readonly trace: Write = (...values) => this.write("trace", values);
  readonly debug: Write = (...values) => this.write("debug", values);
  readonly info: Write = (...values) => this.write("info", values);
  readonly warn: Write = (...values) => this.write("warn", values);
  readonly error: Write = (...values) => this.write("error", values);
  readonly fatal: Write = (...values) => this.write("fatal", values);
  readonly mark: Write = (...values) => this.write("mark", values);
  readonly off: Write = (...values) => this.write("off", values);

  protected abstract write(level: LevelName, values: readonly unknown[]): void;
}
