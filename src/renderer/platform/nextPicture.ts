const limitMs = 100;

/** What has just been changed is on the screen. Whatever nobody waits for begins after it. */
export const nextPicture = (): Promise<void> =>
  new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, limitMs); // nothing is painted in a window that nobody sees
  });
