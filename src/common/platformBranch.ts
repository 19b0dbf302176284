import type { PageFacts } from "@/common/contract/pageBridge";

type PlatformBranch = "win" | "mac";

type Around = {
  readonly desktop?: { readonly facts: PageFacts };
  readonly process?: { readonly platform: string; readonly env: Readonly<Record<string, string | undefined>> };
};

/**
 * Which of the two forms of the program runs, for every process kind alike: the behaviour that members see, not what the
 * system offers. Anything but a Mac takes the Windows form; NB_PLATFORM_BRANCH, which child processes inherit, overrules it.
 */
export function platformBranch(): PlatformBranch {
  const { desktop, process } = globalThis as Around;
  if (desktop) return desktop.facts.platformBranch;
  const setting = process?.env["NB_PLATFORM_BRANCH"];
  if (setting === "win" || setting === "mac") return setting;
  return process?.platform === "darwin" ? "mac" : "win";
}
