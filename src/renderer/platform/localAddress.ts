/**
 * Where pages show a file of the drive folder. An edited picture shows only under a new address, whatever the headers of the old one said:
 * so each version has its own.
 */
export const localAddress = (path: string, storeId: string): string =>
  `/_local${path.split("/").map(encodeURIComponent).join("/")}?v=${encodeURIComponent(storeId)}`;
