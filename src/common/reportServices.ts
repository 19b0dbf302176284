import { reports } from "../../package.json";

/** The maker's services that reports go to. Addresses hold the keys that open them, so none belongs in a log. */
export type ReportServices = {
  /** Of exception reports, by kind of process; developers' builds of shell and local service use the last one. */
  readonly faults: Readonly<Record<"main" | "node" | "render" | "debug", string>>;
  /** Of how many failures a report is sent, 1 for all: from shell and local service, and from pages. */
  readonly faultShare: number;
  readonly pageFaultShare: number;
  /** Takes the memory images of crashed processes. */
  readonly crashes: string;
  readonly usageKey: string;
  readonly usageHosts: { readonly release: string; readonly debug: string };
};

/** Those of the build, unless whoever starts the program names others, as the sample does. Pages ask the shell. */
export function readReportServices(): ReportServices {
  const named = process.env["NB_REPORTS"];
  return named ? (JSON.parse(named) as ReportServices) : reports;
}
