import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { removeDrafts, replaceFile } from "@/common/node/replaceFile";

/** The current user's part and the machine's part. */
export type Hive = "user" | "machine";

export interface RegistryValues {
  write(key: string, name: string, value: string): Promise<void>;
  /** "" when there is none. */
  read(key: string, name: string, hive?: Hive): Promise<string>;
  remove(key: string, name: string): Promise<void>;
}

/**
 * Text values under the paths that Windows' registry has for them, kept in the profile. Shell and local service write at the
 * same time: one file a value, replaced whole, so neither can undo what the other has just written.
 */
export class Registry implements RegistryValues {
  constructor(private readonly profile: string) {}

  async write(key: string, name: string, value: string): Promise<void> {
    const file = this.file("user", key, name);
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    removeDrafts(file);
    replaceFile(file, value);
  }

  async read(key: string, name: string, hive: Hive = "user"): Promise<string> {
    try {
      return await readFile(this.file(hive, key, name), "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
      throw error;
    }
  }

  async remove(key: string, name: string): Promise<void> {
    await rm(this.file("user", key, name), { force: true });
  }

  /** Upper and lower case are the same there. The fixed first letter keeps names such as ".." harmless. */
  private file(hive: Hive, key: string, name: string): string {
    const part = (text: string): string => `=${encodeURIComponent(text.toLowerCase())}`;
    return join(this.profile, "registry", hive, part(key), part(name));
  }
}
