/*
 * Repeats a call while it fails with `ServiceError`, pausing in between, and passes on the last
 * error once `limit` tries are used up.
 */
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { Logger } from "@/renderer/platform/Logger";

const pauseMs = 300;
const logger = new Logger("renderer/pages/blackboard/ApiRetryWrapper");

/** Asks again when no server has answered. What a server has refused it refuses again. */
export async function ApiRetryWrapper<Params, Answer>(
  call: (params: Params) => Promise<Answer>,
  params: Params,
  limit = 3,
): Promise<Answer> {
  for (let tryCount = 1; ; tryCount++) {
    try {
      // The `await` is needed: without it a rejection would bypass the `catch` below.
      return await call(params);
    } catch (error) {
      const { code } = error as { readonly code?: number };
      // With a limit of 3, the third failure is thrown after two pauses.
      if (code !== ErrorCode.ServiceError || tryCount >= limit) throw error;
      logger.info("error code=", code, ", will retry after 300ms");
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }
}
