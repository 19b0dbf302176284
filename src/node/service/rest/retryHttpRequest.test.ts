/*
 * Counts how often `retryHttpRequest` calls a request that always fails, with three tries allowed
 * and no pause between them. A failure that may pass by itself must use up all three, any other
 * must end after the first.
 */
import { expect, test, vi } from "vitest";
import { HttpError } from "@/node/service/rest/HttpError";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

const url = "disk/home";
/**
 * With a `response` its status decides, so 503 is tried again and 500 is not; without one, the
 * error itself has to show that nothing was reached.
 */
const failures = [
  { name: "no connection", error: new HttpError("connect", { url, code: "ECONNREFUSED" }), tries: 3 },
  { name: "a proxy that can't connect", error: new HttpError("connect ECONNREFUSED 127.0.0.1:1080", { url }), tries: 3 },
  { name: "a gateway without a server", error: new HttpError("status 503", { url, response: { status: 503 } }), tries: 3 },
  { name: "a failing server", error: new HttpError("status 500", { url, response: { status: 500 } }), tries: 1 },
  { name: "a refusal", error: new HttpError("full", { url, ret: -9003, response: { status: 200 } }), tries: 1 },
  { name: "a foreign certificate", error: new HttpError("unable to verify the first certificate", { url }), tries: 1 },
  { name: "a cancelled request", error: new DOMException("This operation was aborted", "AbortError"), tries: 1 },
];
test.each(failures)("after $name there are $tries tries", async ({ error, tries }) => {
  const request = vi.fn(() => Promise.reject(error));
  // `toBe` asks for the very same error object, so wrapping it would fail here.
  await expect(retryHttpRequest(request, 3, 0)).rejects.toBe(error);
  expect(request).toHaveBeenCalledTimes(tries);
});
