/** What kind of process runs this code. Modules that several kinds share take their road by it. */
export const ProcessType = { MAIN: "main", RENDER: "render", NODE: "node", UNKNOWN: "unknown" } as const;
type ProcessKind = (typeof ProcessType)[keyof typeof ProcessType];

let kind: ProcessKind = "document" in globalThis ? ProcessType.RENDER : ProcessType.NODE;

/** Shell and local service are both plain Node: the shell's entry says which one it is, before anything logs. */
export function setProcessType(type: ProcessKind): void {
  kind = type;
}

export const getProcessType = (): ProcessKind => kind;
export const isMainProcess = (): boolean => kind === ProcessType.MAIN;
export const isRenderProcess = (): boolean => kind === ProcessType.RENDER;
export const isNodeLogicProcess = (): boolean => kind === ProcessType.NODE;
