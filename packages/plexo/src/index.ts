export { Plexo } from "./Plexo";
export { BaseAnotaionForFunction, BaseAnotaionForParam, type Metadata } from "./PlexoBase";
export { PlexoBasicClientBuilder, PlexoConsoleClientBuilder } from "./PlexoClientBuilder";
