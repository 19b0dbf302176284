type Details = {
  readonly ret?: number;
  readonly code?: string;
  readonly response?: { readonly status: number };
  readonly url: string;
  readonly wasHeard?: boolean;
};

/**
 * A request to the drive service that failed. It holds nothing of the request but its path: headers and body carry the
 * session, and errors reach the log.
 */
export class HttpError extends Error {
  override readonly name = "HttpError";
  /** The server's result code, when the server answered with one. */
  readonly ret?: number;
  /** The transport's code, such as ECONNRESET. */
  readonly code?: string;
  readonly response?: Details["response"];
  readonly url: string;
  /** Nobody knows what the server has made of it. */
  readonly wasHeard: boolean;

  constructor(message: string, { ret, code, response, url, wasHeard = false }: Details) {
    super(message);
    this.ret = ret;
    this.code = code;
    this.response = response;
    this.url = url;
    this.wasHeard = wasHeard;
  }
}

/** Whether the server has said no. The end of a sign-in has a result code of its own, and refuses nothing. */
export const isRefusal = (error: unknown): boolean => error instanceof HttpError && error.ret !== undefined;

/** Whether nobody knows what the server has made of the request, if it has heard it at all. */
export const isUnanswered = (error: unknown): boolean => error instanceof HttpError && error.ret === undefined;
