import { access, readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { dataFolders, mimeType } from "@/desktop/system/sharedData";

const usualThemes = ["Adwaita", "breeze", "hicolor"];
const places = ["48x48/mimetypes", "mimetypes/48", "scalable/mimetypes", "48x48/places", "places/48", "scalable/places"];

/** The SVG or PNG file with which the desktop's theme shows such a file. Nothing when it has no picture for it. */
export async function findFileIcon(path: string): Promise<string | undefined> {
  const names = (await stat(path)).isDirectory() ? ["folder", "inode-directory"] : await iconNames(extname(path));
  for (const icons of dataFolders().map((folder) => join(folder, "icons")))
    for (const theme of [...(await chosenThemes(icons)), ...usualThemes])
      for (const name of names)
        for (const place of places)
          for (const type of ["png", "svg"]) {
            const file = join(icons, theme, place, `${name}.${type}`);
            if (await isThere(file)) return file;
          }
  return undefined;
}

/** From the picture of just this type to that of all that cannot be told apart. */
async function iconNames(extension: string): Promise<readonly string[]> {
  const type = extension && (await mimeType(extension));
  if (!type) return ["text-x-generic"];
  const kinds = await readFile("/usr/share/mime/generic-icons", "utf8").catch(() => "");
  const kind = kinds.split("\n").find((line) => line.startsWith(`${type}:`));
  const [media = ""] = type.split("/");
  return [type.replace("/", "-"), ...(kind ? [kind.slice(type.length + 1)] : []), `${media}-x-generic`, "text-x-generic"];
}

async function chosenThemes(icons: string): Promise<readonly string[]> {
  const text = await readFile(join(icons, "default", "index.theme"), "utf8").catch(() => "");
  return /^Inherits *= *(.+)$/m.exec(text)?.[1]?.split(",") ?? [];
}

const isThere = (file: string): Promise<boolean> =>
  access(file).then(
    () => true,
    () => false,
  );
