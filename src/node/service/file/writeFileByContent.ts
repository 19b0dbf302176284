import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Makes a shortcut that opens the address; answers its path. */
export async function writeFileByContent(url: string): Promise<string> {
  // A line break would begin another setting of the shortcut.
  const content = `[InternetShortcut]\r\nURL=${url.replace(/[\r\n]+/g, "")}`;
  for (let ms = Date.now(); ; ms++) {
    const path = join(tmpdir(), `com.temp.nimbra_${ms}.url`);
    try {
      await writeFile(path, content, { flag: "wx", mode: 0o600 }); // others may read and write there, too
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
