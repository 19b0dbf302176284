/** () => void: sent by the page that stands for one that crashed again and again. */
export const retryChannel = "crashedPage:retry";
