import { readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { Logger } from "@/common/logsink";
import { removeDrafts, replaceFile } from "@/common/node/replaceFile";
import type { Sealer } from "@/common/node/sealer";
import { isMainProcess } from "@/common/utils/ProcessUtils";

type Values = Record<string, unknown>;

/** The member's session: in memory as it is, on disk sealed. */
const sealedKeys: ReadonlySet<string> = new Set(["nimbra_sid", "nimbra_skey", "nimbra_ticket", "nimbra_pwd", "vl_hxticket"]);

/**
 * Facts and flags that outlive a restart: one JSON file, read once, written whole on every change. The shell has its own
 * file; the other processes share one, and of two that have read it the last writer's copy wins.
 * No operation fails towards its caller.
 */
export class Preference {
  private readonly log = new Logger(isMainProcess() ? "mainPreference" : "nodePreference");
  private readonly file: string;
  private loading?: Promise<Values>;
  private hasUnwritten = false;

  constructor(
    userData: string,
    private readonly sealer: Sealer,
  ) {
    this.file = join(userData, isMainProcess() ? "main_pref.json" : "Constants.json");
  }

  /** A copy of a record or list, so that changing it leaves the store alone. Missing: undefined. On failure: null. */
  async get<Value>(key: string): Promise<Value | undefined | null> {
    try {
      const value = (await this.load())[key];
      return (typeof value === "object" && value !== null ? JSON.parse(JSON.stringify(value)) : value) as Value;
    } catch {
      this.log.error(`get fail ${key} `);
      return null;
    }
  }

  /** Keeps the very object given. With `reportsFailure` the log also names the value that a failed write has cost. */
  async set(key: string, value: unknown, reportsFailure = false): Promise<void> {
    const shown = sealedKeys.has(key) ? "***" : String(value);
    await this.change(`set fail  key = ${key} value = ${shown} `, reportsFailure, (values) => {
      if (values[key] === value) return false;
      values[key] = value;
      return true;
    });
  }

  async remove(key: string, reportsFailure = false): Promise<void> {
    await this.change(`delete fail ${key} `, reportsFailure, (values) => delete values[key]);
  }

  async has(key: string): Promise<boolean> {
    return ((await this.get(key)) ?? null) !== null;
  }

  /** The store's own record: to read, not to change. */
  async getAll(): Promise<Readonly<Values> | null> {
    try {
      return await this.load();
    } catch {
      this.log.error("getAll fail ");
      return null;
    }
  }

  private async change(failure: string, reportsFailure: boolean, apply: (values: Values) => boolean): Promise<void> {
    const values = await this.load().catch(() => undefined);
    if (!values) this.log.error(failure);
    else if ((apply(values) || this.hasUnwritten) && !this.write(values) && reportsFailure) this.log.error(failure);
  }

  /** A failed load is kept: the file would else be overwritten with the little that is known by then. */
  private load(): Promise<Values> {
    return (this.loading ??= this.read());
  }

  private async read(): Promise<Values> {
    this.log.info(`start load preference json from ${this.file}, it's mainProcess[${isMainProcess()}]`);
    const text = this.readText();
    try {
      removeDrafts(this.file);
    } catch (error) {
      this.log.warn("what a killed process has left stays:", error);
    }
    try {
      return this.parse(text);
    } catch {
      this.log.error("parse json from file fail, clean it");
      renameSync(this.file, `${this.file}.damaged`); // somebody may still want to read what was in it
      const values = Object.create(null) as Values;
      this.write(values);
      return values;
    }
  }

  /** A missing file counts as empty and is made by the first change, so that a full disk keeps nobody from starting. */
  private readText(): string {
    try {
      return readFileSync(this.file, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
      this.log.error(`can't read ${this.file}`, error);
      throw error;
    }
  }

  private parse(text: string): Values {
    // Without a prototype: a key may be called "constructor".
    const values = Object.assign(Object.create(null), JSON.parse(text || "{}")) as Values;
    for (const key of sealedKeys) {
      const stored = values[key];
      if (typeof stored === "string") values[key] = this.sealer.unseal(stored);
    }
    return values;
  }

  /** What could not be written is written with the next change. */
  private write(values: Values): boolean {
    try {
      replaceFile(this.file, this.textOf(values));
      this.hasUnwritten = false;
    } catch (error) {
      this.log.error(`can't write ${this.file}`, error);
      this.hasUnwritten = true;
    }
    return !this.hasUnwritten;
  }

  private textOf(values: Values): string {
    const stored = { ...values };
    for (const key of sealedKeys) {
      const value = stored[key];
      if (typeof value === "string") stored[key] = this.sealer.seal(value);
    }
    return JSON.stringify(stored, null, 2);
  }
}
