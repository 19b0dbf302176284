/** For windows that show them. */
export function readSystemProxies(environment: NodeJS.ProcessEnv) {
  const read = (name: string): string =>
    (environment[name] || environment[name.toUpperCase()] || "").replace(/(\/\/[^/@]*?):[^/@]*@/, "$1:***@");
  return { http: read("http_proxy"), https: read("https_proxy") };
}
