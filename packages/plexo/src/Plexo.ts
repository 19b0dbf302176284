/*
 * Turns a declaration class into an object whose members send requests instead of running the
 * declared bodies. `create` reads the metadata that decorators left on each method and wraps it in
 * a closure; when called, that closure offers the metadata to the client builder first, then to
 * the road named by its type. The roads are static, shared by every instance and replaced as a
 * whole by `init`.
 */
import { log, toggleLog, type Metadata, type Method } from "./PlexoBase";
import type { PlexoBasicClientBuilder } from "./PlexoClientBuilder";

type Roads = {
  readonly channel?: { send(name: string, ...args: readonly unknown[]): void };
  readonly addonInvoke?: (name: string, record: object) => unknown;
  /** Then the built object holds the metadata in place of the calls. */
  readonly isOutputPlexo?: boolean;
};

const copiedMembers: ReadonlySet<string> = new Set(["cppParserName", "cppConfig"]);

/** Builds an object whose members turn calls into requests, as the methods of a declaration class say. */
export class Plexo {
  static readonly toggleLog = toggleLog;
  private static roads: Roads = {};

  private constructor(private readonly clientBuilder?: PlexoBasicClientBuilder) {}

  static init(roads: Roads): void {
    Plexo.roads = roads;
  }

  static builder(clientBuilder?: PlexoBasicClientBuilder): Plexo {
    return new Plexo(clientBuilder);
  }

  create<Declaration extends object>(declaration: Declaration): Declaration {
    // Only the class's own prototype is read: inherited methods and instance fields don't reach
    // the built object.
    const members = Object.getOwnPropertyDescriptors(Object.getPrototypeOf(declaration) as object);
    const built: Record<string, unknown> = {};
    for (const [member, { value }] of Object.entries(members)) {
      if (member === "constructor") continue;
      if (typeof value === "function") {
        const metadata = (value as Method).plexo ?? {};
        const call = (...args: readonly unknown[]): unknown => this.call(metadata, args);
        // `isOutputPlexo` counts at building time, but `call` looks up the other roads anew at
        // each call.
        built[metadata.name ?? member] = Plexo.roads.isOutputPlexo ? metadata : call;
      } else if (copiedMembers.has(member)) built[member] = value;
      else console.error("Plexo create else:", member, value);
    }
    return built as Declaration;
  }

  private call(metadata: Metadata, args: readonly unknown[]): unknown {
    metadata.args = args;
    const { name = "", type, data = {} } = metadata;
    // Any truthy answer ends the call here, so with the basic builder, which returns the metadata,
    // no road is used.
    const answer = this.clientBuilder?.build(metadata);
    if (answer) return answer;
    const { channel, addonInvoke } = Plexo.roads;
    if (type === "type_ipc_send") {
      log("Plexo send ipc to", name, args);
      channel?.send(name, ...args);
      return undefined;
    }
    if (type !== "addon") return log(metadata);
    // A field in both maps takes its index from `number`, which is spread last.
    const places = Object.entries({ ...data.str, ...data.number });
    const record = Object.fromEntries(places.map(([field, index]) => [field, args[index]]));
    log("Plexo send ipc bridge to invoke", name, record);
    return addonInvoke?.(`nimbra/${name}`, record);
  }
}
