import { buildInfo } from "@/common/packageFacts";

/** Where the maker's pages for documents and boards live. A company's own server is asked for at run time. */
export const HOST = buildInfo.driveHost;
export const REQUEST_ORIGIN = `https://${HOST}`;
/** Where developers lead the requests of this machine to a test server. Its choice lies in the cookies of our own session. */
export const routingPage = `${REQUEST_ORIGIN}/tollan`;
export const SOCKET_URL = `wss://${HOST}/socket`;

/** Ends the name under which our windows visit those pages. */
export const HY_TK_UA = " halyxlocal/2.8.12 (Talkora/6.2)";
