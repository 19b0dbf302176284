/** The folder in which a partition's browser process keeps its profile, and the name under which it logs in at the relay. */
export const profileNameOf = (partition: string): string => encodeURIComponent(partition).replaceAll(".", "%2E");
