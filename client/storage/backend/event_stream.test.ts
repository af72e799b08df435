/*
 * Drives readEventStream against a local HTTP server, which answers each request with whatever
 * function the running test has put into `answer`. The shared server marks each response as the
 * backend's, and reports to `left` when it closes. The cases cover streams cut at many places,
 * answers that never become whole, and callers that stop early.
 */
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

let server: Server;
let answer: (response: ServerResponse) => void;
/**
 * Called for responses that end normally too, so a test that relies on it must clear it first.
 */
const left = vi.fn();
let readEventStream: typeof import("./event_stream.ts").readEventStream;
beforeAll(async () => {
  server = createServer((_, response) => {
    response.on("close", left);
    response.setHeader("kessaroidentifier", "kessaro-backend");
    answer(response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  vi.stubEnv("KESSARO_BACKEND", `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  ({ readEventStream } = await import("./event_stream.ts"));
});
afterAll(() => {
  vi.unstubAllEnvs();
  // Without this, close would wait for connections that are still open.
  server.closeAllConnections();
  server.close();
});

const open = (response: ServerResponse) => response.writeHead(200, { "content-type": "text/event-stream" });
/**
 * Cutting at byte 52 leaves one byte of the three-byte snowman in the first piece, and cutting at
 * 7 parts the two line breaks after the ping. The ping and the "event:" line must yield no event.
 */
const whole = Buffer.from(': ping\n\nevent: x\ndata: {"t":"text","text":"Zürich ☃"}\n\ndata: {"t":"done","n":1}\n\n');

test("an answer is read wherever the network cuts it into pieces", async () => {
  for (let cut = 1; cut < whole.length; cut += 3) {
    answer = (response) => {
      open(response).write(whole.subarray(0, cut));
      // The pause lets the first piece travel on its own instead of being merged with the rest.
      setTimeout(() => response.end(whole.subarray(cut)), 2);
    };
    const onEvent = vi.fn();
    expect(await readEventStream("/a", { onEvent })).toEqual({ t: "done", n: 1 });
    // The "done" event is the result of the call and must not reach onEvent.
    expect(onEvent.mock.calls).toEqual([[{ t: "text", text: "Zürich ☃" }]]);
  }
});

// A "done" without the empty line after it does not count. The answer that breaks off sends a ping
// first, so that reading fails rather than the request itself, which would give ERR_NETWORK.
test.each<[string, (response: ServerResponse) => void, object]>([
  ["ends too early", (response) => open(response).end('data: {"t":"text"}\n\n'), { code: "ERR_STREAM" }],
  ["ends within an event", (response) => open(response).end('data: {"t":"done"}\n'), { code: "ERR_STREAM" }],
  ["is no JSON", (response) => open(response).end("data: {\n\n"), { code: "ERR_STREAM" }],
  [
    "is a page",
    (response) => response.writeHead(200, { "content-type": "text/html" }).end("<p>"),
    { code: "ERR_STREAM" },
  ],
  [
    "breaks off",
    (response) => open(response).write(": ping\n\n", () => setTimeout(() => response.destroy(), 20)),
    { code: "ERR_STREAM" },
  ],
  [
    "tells of a failure",
    (response) => open(response).end('data: {"t":"failed","error":{"statusCode":429,"code":"rate-limited"}}\n\n'),
    { statusCode: 429, code: "rate-limited" },
  ],
  [
    "is a refusal",
    (response) => response.writeHead(402).end('{"error":{"statusCode":402,"code":"out-of-ai-credits"}}'),
    { code: "out-of-ai-credits", transportStatusCode: 402 },
  ],
])("an answer that %s has failed", async (_, given, expected) => {
  answer = given;
  await expect(readEventStream("/a", { onEvent() {} })).rejects.toMatchObject(expected);
});

test("whoever aborts, or fails while taking an event, ends the stream at the backend too", async () => {
  // The response is never ended here, so it closes only when the client lets go.
  answer = (response) => open(response).write('data: {"t":"text"}\n\n');
  for (const how of ["abort", "throw"]) {
    left.mockClear();
    const controller = new AbortController();
    const reason = new Error(how);
    const onEvent = () => {
      if (how === "throw") throw reason;
      controller.abort(reason);
    };
    // Compares by identity: the caller's own error must come out, not one wrapped in a
    // DomainError.
    await expect(readEventStream("/a", { onEvent, signal: controller.signal })).rejects.toBe(reason);
    // The server notices the closed connection a little after the call has rejected.
    await vi.waitFor(() => expect(left).toHaveBeenCalled());
  }
});
