/*
 * Runs callServerApi against a real HTTP server on the loopback address, where the requested path
 * dictates the answer: first the status, then whether the backend's identifying header is sent,
 * then the body. Each test thus carries its own reply in its path. The tests share one server and
 * one loaded module, both made ready before the first of them.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

let server: Server;
let callServerApi: typeof import("./backend_request.ts").callServerApi;
beforeAll(async () => {
  server = createServer((request, response) => {
    // The path is decoded before it is split, so a slash within the body splits it as well;
    // joining the rest below restores it.
    const [, status, header, ...body] = decodeURIComponent(request.url!).split("/");
    response.writeHead(Number(status), header === "ours" ? { kessaroidentifier: "kessaro-backend" } : {});
    response.end(body.join("/"));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  vi.stubEnv("KESSARO_BACKEND", `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  // Imported only here because the base address holds a port that is unknown until the server
  // listens.
  ({ callServerApi } = await import("./backend_request.ts"));
});
afterAll(() => {
  vi.unstubAllEnvs();
  server.close();
});

// The 503 keeps its status because requestFromBackend looks for a failed status before it checks
// the identifier.
test.each([
  [
    "a proxy that answers in place of the backend",
    '200/other/{"a":1}',
    { statusCode: 500, code: "Request was intercepted by MITM proxy" },
  ],
  ["a proxy whose backend is down", "503/other/<html></html>", { transportStatusCode: 503 }],
  [
    "a refusal",
    '403/ours/{"error":{"statusCode":403,"code":"FORBIDDEN","message":"No"}}',
    { code: "FORBIDDEN", message: "No", transportStatusCode: 403 },
  ],
])("%s is a failure that says so", async (_, path, expected) => {
  await expect(callServerApi(encodeURIComponent(path).replaceAll("%2F", "/"))).rejects.toMatchObject(expected);
});

test("an answer of the backend is its body", async () => {
  expect(await callServerApi('200/ours/{"a":1}'.replace('{"a":1}', encodeURIComponent('{"a":1}')))).toEqual({ a: 1 });
});

test("whoever asks for plain text gets every answer as it is", async () => {
  // A 404 would reject otherwise; a GET with dontParseJSON skips that check, but still needs the
  // identifying header.
  expect(await callServerApi(`404/ours/${encodeURIComponent('{"a":1}')}`, { dontParseJSON: true })).toBe('{"a":1}');
});

test("the log tells of a request without the words that were sent and answered", async () => {
  const { getAllInMemoryLogs } = await import("#client/diagnostics/in_memory_log.ts");
  const path = `200/ours/${encodeURIComponent('{"reply":"roses"}')}`;
  await callServerApi(path, { method: "POST", data: { prompt: "violets" } });
  const { json } = (await getAllInMemoryLogs()).at(-1)!;
  expect(JSON.parse(json)).toMatchObject({ requestFields: ["prompt"], responseFields: ["reply"] });
  expect(json).not.toContain("violets");
});
