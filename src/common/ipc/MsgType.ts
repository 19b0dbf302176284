/** Types of the messages between a process and the children it starts. The odd spellings are what both sides send. */
export const MsgType = {
  MSG_APP_READY: "msg_app_ready",
  MSG_NODESVR_READY: "msg_nodesvr_ready",
  MSG_NODESVR_INVOKE_REQUEST: "msg_nodesvr_invoke_request",
  MSG_NODESVR_INVOKE_RESPONSE: "msg_nodesvr_invoke_response",
  MSG_NODESVR_STOPLISTENINGEVENT: "msg_nodesvr_stoplisteningevent",
  MSG_NODESVR_UPDATEUSER: "msg_nodesvr_updateuser",
  MSG_NODESVR_INIT_ERROR: "msg_nodesvr_init_error",
  MSG_NODESVR_HEARTBEAT_PING: "msg_nodesvr_heartbeat_ping",
  MSG_NODESVR_HEARTBEAT_PONG: "msg_nodesvr_heartbeat_pong",
  /** Also the page channel on which window pages send their log lines. */
  MSG_LOGSINK: "logsink:message",
  MSG_P2P_REQUESTTOP2PDOWNLOADER: "msg_p2p_requesttop2pdonwloader",
  MSG_P2P_RESPONSEFORP2PDOWNLOADER: "msg_p2p_responseforp2pdonwloader",
  /** A page channel, not a process message. */
  MSG_APP_ISSTANDALONGLOGIN: "msg_app_isStandaloneLogin",
} as const;
export type MsgType = (typeof MsgType)[keyof typeof MsgType];

/** `seq` is there only when the caller waits for the result. */
export type InvokeRequest = { readonly method: string; readonly params?: readonly unknown[]; readonly seq?: number };
export type InvokeResponse = { readonly seq: number; readonly result?: unknown; readonly error?: unknown };
