const limitMs = 200;

/**
 * The document's own first picture is on the screen. The shell shows the window then, but hears of it only when the page pauses:
 * whoever has much to do lets this happen before.
 */
export const firstPicture = (): Promise<void> =>
  new Promise((resolve) => {
    new PerformanceObserver(() => resolve()).observe({ type: "paint", buffered: true });
    setTimeout(resolve, limitMs); // nothing is painted in a window that nobody sees
  });
