import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import type { App, Cookies } from "@/desktop/types";
import type { ShellModule } from "@/main/lib/ShellModule";

const lifeMs = 365 * 86_400_000;

/** Paths and cookies for whichever page asks. */
export class CommonController implements ShellModule<"CommonController"> {
  constructor(
    private readonly app: Pick<App, "path">,
    private readonly cookies: Cookies,
  ) {}

  getPath(name: Parameters<App["path"]>[0]): string {
    return this.app.path(name);
  }

  /** They last over restarts. The first that can't be written fails the call. */
  async setCookie(
    values: Readonly<Record<string, string>>,
    { url = REQUEST_ORIGIN, domain }: { readonly url?: string; readonly domain?: string } = {},
  ): Promise<void> {
    const expiresMs = Date.now() + lifeMs;
    for (const [name, value] of Object.entries(values))
      await this.cookies.set({ url, name, value, expiresMs, ...(domain && { domain }) });
  }
}
