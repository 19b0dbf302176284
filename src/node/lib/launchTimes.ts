/** When this launch reached its steps, in milliseconds since the epoch. The launch report reads them. */
export const launchTimes = {
  shellStartTime: 0,
  /** The shell asked for this process. */
  forkStartTime: 0,
  nodeProcessStartTime: 0,
  nodeProcessFinishInitTime: 0,
  /** The service could be reached. */
  nodeHttpServerStartTime: 0,
};
