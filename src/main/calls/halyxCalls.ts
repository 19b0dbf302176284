/*
 * Passes the local service's Halyx calls on to the shell's `halyx` object, with arguments and
 * answers unchanged.
 */
import type { MainHalyxCalls } from "@/common/contract/mainService";
import type { Shell } from "@/main/shell/index";

/**
 * Arrows rather than bare method references: `callMainService` calls each function without a
 * receiver, so `this` would be lost.
 */
export const createHalyxCalls = ({ halyx }: Shell): MainHalyxCalls => ({
  "mainService.appIpcRequest": (path, fields, options) => halyx.appIpcRequest(path, fields, options),
  "mainService.halyx_getVid": (options) => halyx.halyx_getVid(options),
  "mainService.halyx_getHalyxAdminServerConfig": (wantsResult) => halyx.halyx_getHalyxAdminServerConfig(wantsResult),
  "mainService.halyx_getHalyxProxyConfig": (wantsResult) => halyx.halyx_getHalyxProxyConfig(wantsResult),
  "mainService.halyx_getHalyxLangConfig": () => halyx.halyx_getHalyxLangConfig(),
});
