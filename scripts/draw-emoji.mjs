// Draws the pictures of `src/common/emoji.ts` anew, after a change of its table:
//   npm install --no-save @iconify-json/noto sharp && node scripts/draw-emoji.mjs
import { mkdir, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import sharp from "sharp";
import { runnerImport } from "vite";

const drawn = createRequire(import.meta.url)("@iconify-json/noto/icons.json");
const { module } = await runnerImport("./src/common/emoji.ts", { configFile: false });
const folder = new URL("../src/renderer/static/emoji/", import.meta.url);
await mkdir(folder, { recursive: true });

const sidePixels = 48; // twice what the panel shows, for dense screens
for (const [id, [shortcut, name]] of module.emojiDrawings.entries()) {
  const icon = drawn.icons[name];
  if (!icon) throw new Error(`there is no drawing "${name}" for ${shortcut}`);
  const size = `width="${sidePixels * 4}" height="${sidePixels * 4}" viewBox="0 0 ${drawn.width} ${drawn.height}"`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" ${size}>${icon.body}</svg>`;
  const picture = sharp(Buffer.from(svg)).resize(sidePixels, sidePixels);
  await writeFile(new URL(`${id}.png`, folder), await picture.png({ palette: true, colours: 64, effort: 10 }).toBuffer());
}
