/** The session of outside pages. They share nothing with ours, nor with the page that signs members in. */
export const outsidePartition = "persist:outside";
