/** The local service of a test or a sample. A thrown number becomes the `ret` of the reply. */
export type FakeService = (method: string, args: readonly unknown[]) => unknown;

/** Takes the place of `fetch` in a page. What is only read is a file of the build: its content is its address. */
export const answerInvoke =
  (service: FakeService) =>
  async (address: string, { body, signal }: { body?: string; signal?: AbortSignal } = {}): Promise<Response> => {
    if (body === undefined) return new Response(address);
    const cancelled = new Promise<never>((_resolve, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
    const reply = await Promise.race([cancelled, askService(service, new URLSearchParams(body))]);
    signal?.throwIfAborted(); // perhaps before we listened
    return new Response(JSON.stringify({ ...reply, params: { responseStartTime: 0 } }));
  };

async function askService(service: FakeService, fields: URLSearchParams): Promise<object> {
  try {
    const body = await service(fields.get("method") ?? "", JSON.parse(fields.get("params") ?? "[]") as unknown[]);
    return { head: { cgi: "", ret: 0, msg: "" }, body };
  } catch (error) {
    if (typeof error !== "number") throw error;
    return { head: { cgi: "", ret: error, msg: "refused" } };
  }
}
