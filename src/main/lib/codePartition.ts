/** The session of the page with a code to scan, in which the drive server opens the member's. No other page gets near it. */
export const codePartition = "persist:webviewsession";
