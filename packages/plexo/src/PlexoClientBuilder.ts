import type { Metadata } from "./PlexoBase";

/** Turns a call into whatever carries it. An empty answer leaves the call to its declared type. */
export class PlexoBasicClientBuilder {
  build(metadata: Metadata): unknown {
    return metadata;
  }
}

/** Shows what is called, for trying a declaration out. */
export class PlexoConsoleClientBuilder extends PlexoBasicClientBuilder {
  override build(metadata: Metadata): unknown {
    console.log("PlexoConsoleClientBuilder", "console", metadata);
    return metadata;
  }
}
