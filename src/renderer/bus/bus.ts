import { inject, onScopeDispose, type InjectionKey } from "vue";
import { Cleanup, type Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { BusEvents } from "@/renderer/bus/busEvents";

export type Bus = Pick<Events<BusEvents>, "on" | "once" | "off" | "emit">;

export const createBus = (): Bus => new Events<BusEvents>();

export const busKey: InjectionKey<Bus> = Symbol("bus");

/** The page's bus, for one component: what that listens to ends with it. */
export function useBus(): Bus {
  const bus = inject(busKey, createBus, true);
  const cleanup = new Cleanup();
  onScopeDispose(() => cleanup.run());
  const untilTheEnd = (undo: Undo): Undo => {
    cleanup.add(undo);
    return undo;
  };
  return {
    on: (name, handler) => untilTheEnd(bus.on(name, handler)),
    once: (name, handler) => untilTheEnd(bus.once(name, handler)),
    off: (name, handler) => bus.off(name, handler),
    emit: (name, ...args) => bus.emit(name, ...args),
  };
}
