/** The local service finds its listening socket as this descriptor: its parent keeps the port while one service follows another. */
export const serviceSocket = 4;
