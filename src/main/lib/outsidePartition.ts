/** The session of outside pages. They share nothing with ours. */
export const outsidePartition = "persist:webviewsession";
