import type { ErrorEvent, Scope } from "@sentry/browser";
import type { App } from "vue";
import type { PageFacts } from "@/common/contract/pageBridge";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { hideSecretsIn } from "@/common/logsink/hideSecretsIn";
import { version } from "@/common/packageFacts";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("FaultlogRenderHelper");

/** From now on the maker hears of a share of this page's failures. The library loads with the first one. */
export function startFaultReports(app: App, facts: PageFacts, getTarget: () => ShellGlobals["pageFaults"]): void {
  let opening: Promise<Scope> | undefined;
  const report = (error: unknown, properties?: object): void => {
    opening ??= openScope(facts, getTarget());
    opening
      .then((scope) => scope.captureException(error, { captureContext: { extra: { properties } } }))
      .catch((failure: unknown) => logger.error("captureException fail ", failure));
  };
  window.addEventListener("error", ({ error }) => report(error));
  window.addEventListener("unhandledrejection", ({ reason }) => report(reason));
  const { errorHandler } = app.config;
  app.config.errorHandler = (error, component, where) => {
    errorHandler?.(error, component, where);
    report(error, component?.$props);
  };
}

/** The client alone: the library's usual start would also follow the console, clicks and requests. */
async function openScope(facts: PageFacts, { address, share }: ShellGlobals["pageFaults"]): Promise<Scope> {
  const { BrowserClient, Scope, defaultStackParser, makeFetchTransport } = await import("@sentry/browser");
  const { hardwareHash, platform, release } = facts;
  // Only a network card's address gives a short hash; without one the page's machine has no name.
  const deviceId = hardwareHash.length === 16 ? hardwareHash : "";
  logger.info("render deviceid  ", deviceId);
  const client = new BrowserClient({
    dsn: address,
    release: version,
    sampleRate: share,
    transport: makeFetchTransport,
    stackParser: defaultStackParser,
    integrations: [],
    sendClientReports: false,
    dataCollection: { userInfo: false }, // the service must not keep addresses
    beforeSend: withoutSecrets,
  });
  client.init();
  const scope = new Scope();
  scope.setClient(client);
  scope.setUser({ id: deviceId });
  scope.setExtra("OSDetail", `platform[${platform}]os[${release}]`);
  return scope;
}

const withoutSecrets = (event: ErrorEvent): ErrorEvent => {
  const { message, exception, extra } = event;
  return { ...event, ...hideSecretsIn({ message, exception, extra }) };
};
