import type { Module } from "vuex";

export type ConfigState = { openDocker: boolean };

/** What the program as a whole is set to. */
export const config: Module<ConfigState, unknown> = {
  state: (): ConfigState => ({ openDocker: false }),
  mutations: {
    /** A developer has every request answered by one fixed test server. */
    updateOpenDocker(state, isOn: unknown) {
      state.openDocker = Boolean(isOn);
    },
  },
};
