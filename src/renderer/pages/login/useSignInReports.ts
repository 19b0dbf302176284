import type { LoginReport } from "@/common/contract/loginManager";
import { usePlatform } from "@/renderer/platform/platform";

/** How sign-ins go. Nobody waits for a report, or is told when it fails. */
export function useSignInReports() {
  const invoke = usePlatform().invoke.invokeForbidCancelWhenRouteChange;
  return {
    /** By the numbers of `LoginManager.reportLoginIDKey`. */
    async report(sublogid: number, options: Omit<LoginReport, "sublogid"> = {}): Promise<void> {
      await invoke("LoginManager.reportLoginIDKey", { sublogid, ...options }).catch(() => {}); // logged by the client
    },
    /** A message that the member reads about why they are here. */
    reportScene(message: string, options: Omit<LoginReport, "sublogid"> = {}): void {
      const report = { sublogid: 28, onlyReportToLumiq: true, ...options };
      invoke("LoginManager.reportLoginIDKey", report, { message }).catch(() => {}); // logged by the client
    },
    count(itemname: string): void {
      invoke("ReportManager.ossNoAuth", { itemname }, { biz: "login" }).catch(() => {}); // logged by the client
    },
  };
}
