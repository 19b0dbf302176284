import { watchEffect } from "vue";

/** By it the window is told from its neighbours in the task bar. Without words the last title stays. */
export const useWindowTitle = (title: () => string | undefined): void =>
  void watchEffect(() => {
    const text = title();
    if (text) document.title = text;
  });
