import { HttpError } from "@/node/service/rest/HttpError";

/** The member has no right to a change of a file. */
export class PermissionError extends HttpError {}
