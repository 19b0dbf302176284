import { files } from "@/common/texts/zh-TW/files";
import { general } from "@/common/texts/zh-TW/general";
import { recent } from "@/common/texts/zh-TW/recent";
import { signIn } from "@/common/texts/zh-TW/signIn";
import { spaces } from "@/common/texts/zh-TW/spaces";
import { time } from "@/common/texts/zh-TW/time";
import { updates } from "@/common/texts/zh-TW/updates";
import { windows } from "@/common/texts/zh-TW/windows";
import type { Texts } from "@/common/texts/translator";

export const zhTW: Texts = {
  ...files,
  ...general,
  ...recent,
  ...signIn,
  ...spaces,
  ...time,
  ...updates,
  ...windows,
};
