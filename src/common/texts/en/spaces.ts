import type { spaces as sameKeys } from "@/common/texts/zh-TW/spaces";

export const spaces: Record<keyof typeof sameKeys, string> = {
  全员共享: "Team Files",
  共享空间: "Shared space",
  暂无共享空间: "No shared spaces",
  空间: "Space",
};
