/** The registry value with the process id of the local service that counts. */
export const nodePid = { key: "Software\\Quorvane\\NimbraLocal", name: "NodePid" } as const;
