/*
 * Loads the window's code only after `firstPicture` has resolved.
 */
import { firstPicture } from "@/renderer/platform/firstPicture";

await firstPicture();
await import("@/renderer/pages/index/openMainWindow");
