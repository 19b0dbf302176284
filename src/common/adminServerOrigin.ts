import type { AdminServerConfig } from "@/common/contract/mainService";

/** Leaves out the scheme's own port. */
export const adminServerOrigin = ({
  nimbra_enable_ssl: isSecure,
  nimbra_admin_address: host,
  nimbra_admin_port: port,
}: AdminServerConfig): string => new URL(`${isSecure ? "https" : "http"}://${host}:${port}`).origin;
