import { files } from "@/common/texts/en/files";
import { general } from "@/common/texts/en/general";
import { recent } from "@/common/texts/en/recent";
import { signIn } from "@/common/texts/en/signIn";
import { spaces } from "@/common/texts/en/spaces";
import { time } from "@/common/texts/en/time";
import { updates } from "@/common/texts/en/updates";
import { windows } from "@/common/texts/en/windows";
import type { Texts } from "@/common/texts/translator";

export const en: Texts = {
  ...files,
  ...general,
  ...recent,
  ...signIn,
  ...spaces,
  ...time,
  ...updates,
  ...windows,
};
